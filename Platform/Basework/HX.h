// The lower-level names of the same classes.
#pragma once
#include "Basework/Basework.h"

using HXType = BWObject;
using HXArray = BWArray;
using HXAttributedString = BWAttributedString;
using HXBoolean = BWNumber;
using HXBundle = BWBundle;
using HXData = BWData;
using HXDictionary = BWDictionary;
using HXError = BWError;
using HXNull = BWNull;
using HXNumber = BWNumber;
using HXString = BWString;
using HXURL = BWURL;
