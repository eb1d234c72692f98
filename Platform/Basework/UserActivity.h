#pragma once
#include <functional>
#include <map>

#include "Basework/Data.h"

// What a program hands on to another so that the user can go on there: payloads by identifier.
class BWUserActivity : public BWObject {
  BW_CLASS(BWUserActivity)
  BWUserActivity() = default;
  // Makes the bytes when somebody asks for them.
  using Bytes = std::function<Ref<BWData>()>;
  void setPayload(std::string_view identifier, Ref<BWObject> object, Bytes bytes);  // neither of them removes it
  Ref<BWObject> payloadObject(std::string_view identifier) const;
  Ref<BWData> payloadData(std::string_view identifier) const;

 private:
  struct Payload {
    Ref<BWObject> object;
    Bytes bytes;
  };
  std::map<std::string, Payload, std::less<>> payloads_;
};
