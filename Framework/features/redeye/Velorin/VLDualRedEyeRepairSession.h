#pragma once
#include <memory>

#include "Dequel/PixelBuffer.h"
#include "Quarn/Command.h"
#include "Quarn/Resource.h"
#include "Velorin/VLContext.h"
#include "Velorin/VLDualRedEyeRepairTuning.h"

// The archive of compiled programs that `prewarm` loads instead of compiling them, if the installed files have one.
inline constexpr const char* kVLRedEyeRepairBinaryArchive = "redeye_repair_archive";

// Repairs the red pupils of a flash photo, the primary, with the help of a secondary: the same exposure, darker. The
// secondary needn't be another photo: you can make it from the primary, at a third of its linear light. Healthy eyes
// stay as they are, also beside a red one. If the session doubts one of two red eyes, it leaves both.
//
//   auto faces = VLOQDetectFaces(photo, 1, nullptr, {{kVLOQDetectOptionRequestLandmarks, true}});
//   auto session = make<VLDualRedEyeRepairSession>();
//   session->prepareRepair();
//   if (session->setPrimary(primary, faces, {{"WouldAutoFlashTurnOn", true}}))
//     session->repairPrimaryWithSecondary(secondary);
//
// One thread uses a session at a time. VL_LOG_DUALRED=1 logs why a capture, a face or an eye was refused; from 2 on
// the pictures are also written to VL_TEMP_DIR.
class BW_EXPORT VLDualRedEyeRepairSession : public BWObject {
  BW_CLASS(VLDualRedEyeRepairSession)
  VLDualRedEyeRepairSession();

  Ref<VLContext> context;  // replaced by a repair if its working format isn't RGBAh
  Ref<VLDualRedEyeRepairTuning> tuning;
  Ref<BWDictionary> tuningParametersByPortType;  // the capture setup; replaces the one in the metadata

  // To repair textures, set all of these and pass nil for every pixel buffer. The repair is committed to the queue and
  // not waited for. The textures hold linear light, bottom row first.
  Ref<QRNCommandQueue> commandQueue;
  Ref<QRNTexture> primaryTexture, secondaryTexture, outputTexture;

  bool prepareRepair();  // makes a context if there is none
  bool prepareRepairWithTuningParametersByPortType(const Ref<BWDictionary>&);
  bool prewarm();  // compiles the programs that repairs need, by repairing made-up faces

  // Begins a capture. The observations are OQFaceObservations with landmarks, and for tuning 5 with segments. The
  // metadata are the client's own: "WouldAutoFlashTurnOn" is enough, with "ExifOrientation" for a turned picture.
  // False when the capture is refused, or none of its faces is large, open-eyed and sharp enough.
  bool setPrimary(const Ref<DQPixelBuffer>&, const Ref<BWArray>& observations, const Ref<BWDictionary>& metadata);
  // Repairs in place, and ends the capture whatever the outcome. All pictures must have one size.
  bool repairPrimaryWithSecondary(const Ref<DQPixelBuffer>&);
  // Repairs into an output that already holds the primary: only the rectangles around the eyes are written.
  bool _repairPrimaryWithSecondary(const Ref<DQPixelBuffer>& secondary, const Ref<DQPixelBuffer>& output);

  bool renderUsingPixelBuffers() const;
  bool renderUsingProvidedCommandQueue() const;
  static Ref<VLContext> _contextRGBAh();  // the context that all sessions share

 protected:
  ~VLDualRedEyeRepairSession() override;

 private:
  struct Capture;
  enum class Validity { Valid, NothingToRepair, FlashWasForced, Invalid };
  bool validateRenderState() const;
  Validity validateSetPrimary() const;
  Validity validateRepair() const;
  bool findFaces();
  bool repairFaces();
  void cleanupState();

  std::unique_ptr<Capture> capture_;  // never null
};
