// A repair's dictionary as the fields of a metadata structure: texts of numbers with single blanks between them.
#pragma once
#include "redeye/corrections/correction.h"

namespace VL::RedEye {

// `complete` is the repair as its engine has read it, with the numbers that the dictionary may leave out.
Ref<BWDictionary> fieldsOfRepair(RepairForm, const Ref<BWDictionary>& repair, const Ref<BWDictionary>& complete);
// Nil for a structure of neither form, or with a field that is cut short. A missing field holds zeros.
Ref<BWDictionary> repairOfFields(const BWDictionary& fields);

}  // namespace VL::RedEye
