// A repair's dictionary as the fields of a metadata structure: texts of numbers with single blanks between them.
#pragma once
#include "redeye/corrections/correction.h"

namespace VL::RedEye {

// `complete` is what the engine made of the repair. It has the numbers that a dictionary may leave out.
Ref<BWDictionary> fieldsOfRepair(RepairForm, const Ref<BWDictionary>& repair, const Ref<BWDictionary>& complete);
// Nil for a structure of neither form, or with a field that is cut short. A missing field holds zeros.
Ref<BWDictionary> repairOfFields(const BWDictionary& fields);

}  // namespace VL::RedEye
