// Stores geometry in archives. Each coordinate is a double with its own key, such as "bounds.width".
#pragma once
#include "Basework/Coder.h"
#include "Lattix/Geometry.h"

void encodeRectForKey(BWCoder&, std::string_view key, const LXRect&);
LXRect decodeRectForKey(BWCoder&, std::string_view key);
void encodePointForKey(BWCoder&, std::string_view key, LXPoint);
LXPoint decodePointForKey(BWCoder&, std::string_view key);
