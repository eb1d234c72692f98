// Includes the whole layer.
#pragma once
#include "Work/Events.h"
#include "Work/ForEach.h"
#include "Work/Group.h"
#include "Work/Limits.h"
#include "Work/Pool.h"
#include "Work/Priority.h"
#include "Work/Queue.h"
