// Includes the whole interface of the device.
#pragma once
#include "Quarn/Command.h"
#include "Quarn/Device.h"
#include "Quarn/KernelBank.h"
#include "Quarn/Library.h"
#include "Quarn/Pipeline.h"
#include "Quarn/Resource.h"
#include "Quarn/Stitching.h"
