#pragma once
#include <functional>
#include <map>

#include "Basework/Data.h"

// An activity that the user can continue in another application. It has payloads by identifier.
class BWUserActivity : public BWObject {
  BW_CLASS(BWUserActivity)
  BWUserActivity() = default;
  // Creates the bytes when they are needed.
  using Bytes = std::function<Ref<BWData>()>;
  // Removes the payload if both are nil.
  void setPayload(std::string_view identifier, Ref<BWObject> object, Bytes bytes);
  Ref<BWObject> payloadObject(std::string_view identifier) const;
  Ref<BWData> payloadData(std::string_view identifier) const;

 private:
  struct Payload {
    Ref<BWObject> object;
    Bytes bytes;
  };
  std::map<std::string, Payload, std::less<>> payloads_;
};
