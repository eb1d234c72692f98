// The object layer, whole.
#pragma once
#include "Basework/Any.h"
#include "Basework/Array.h"
#include "Basework/Dictionary.h"
#include "Basework/Format.h"
#include "Basework/Number.h"
#include "Basework/Object.h"
#include "Basework/Ref.h"
#include "Basework/String.h"
