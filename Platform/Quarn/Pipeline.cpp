#include "Quarn/Pipeline.h"

#include "Basework/Data.h"
#include "Basework/URL.h"
#include "Quarn/CompilerModule.h"
#include "Quarn/Program.h"
#include "Quarn/TextureFunctions.h"
#include "Work/OutOfMemory.h"
#include "Work/Pool.h"

using namespace quarn;

BW_CLASS_IMPLEMENT(QRNComputePipelineReflection, BWObject)
BW_CLASS_IMPLEMENT(QRNComputePipelineState, BWObject)
BW_CLASS_IMPLEMENT(QRNBinaryArchive, BWObject)

namespace {

std::vector<QRNArgument> boundArguments(const QRNFunction& f) {
  std::vector<QRNArgument> bound;
  for (auto& a : f.arguments())
    if (a.type != QRNArgumentTypeValue) bound.push_back(a);
  return bound;
}

}  // namespace

uint64_t QRNComputePipelineState::nextIdentifier() {
  static std::atomic<uint64_t> last{0};
  return ++last;
}

Ref<QRNComputePipelineState> QRNDevice::newComputePipelineStateWithDescriptor(
    const QRNComputePipelineDescriptor& d, uint32_t options, Ref<QRNComputePipelineReflection>* reflection,
    Ref<BWError>* error) {
  if (isNil()) return nullptr;
  std::string message;
  const bool findOnly = options & QRNOptionFailOnBinaryArchiveMiss;
  const auto graph = graphOf(*d.computeFunction, message);
  const auto program = graph ? programFor(*graph, d.binaryArchives, findOnly, message) : nullptr;
  if (!program) {
    if (message.empty())
      message = bwFormat("No compiled code for '%s' in the given binary archives.", d.computeFunction->name());
    BWError::set(error, kQRNErrorDomain, 1, message);
    return nullptr;
  }
  if (reflection) *reflection = make<QRNComputePipelineReflection>(boundArguments(*d.computeFunction));
  return make<QRNComputePipelineState>(program, d.label);
}
Ref<QRNComputePipelineState> QRNDevice::newComputePipelineStateWithFunction(
    const Ref<QRNFunction>& f, Ref<QRNComputePipelineReflection>* reflection, Ref<BWError>* error) {
  return newComputePipelineStateWithDescriptor({f, {}, f->label()}, 0, reflection, error);
}
Ref<QRNComputePipelineState> QRNDevice::newComputePipelineStateWithFunction(const Ref<QRNFunction>& f,
                                                                            Ref<BWError>* error) {
  return newComputePipelineStateWithFunction(f, nullptr, error);
}
void QRNDevice::newComputePipelineStateWithFunction(const Ref<QRNFunction>& f, PipelineHandler handler) {
  work::async([self = Ref<QRNDevice>(this), f, handler = std::move(handler)] {
    Ref<BWError> error;
    Ref<QRNComputePipelineState> pipeline;
    if (!work::tryAllocating([&] { pipeline = self->newComputePipelineStateWithFunction(f, nullptr, &error); }))
      BWError::set(&error, kQRNErrorDomain, 2, "There is no memory for the compiler.");
    handler(pipeline, error);
  });
}

QRNBinaryArchive::QRNBinaryArchive() : code_(std::make_shared<CodeTable>()) {}

Ref<QRNBinaryArchive> QRNDevice::newBinaryArchiveWithDescriptor(const QRNBinaryArchiveDescriptor& d,
                                                                Ref<BWError>* error) {
  if (isNil()) return nullptr;
  auto archive = make<QRNBinaryArchive>();
  if (!d.url) return archive;
  const auto file = BWData::withContentsOfFile(d.url->path(), BWData::Reading::Mapped, error);
  if (!file) return nullptr;
  if (std::string message; !archive->code()->read(file, !d.readsLate, message))
    BWError::set(error, kQRNErrorDomain, 1, message);
  return archive;
}

bool QRNBinaryArchive::addComputePipelineFunctionsWithDescriptor(const QRNComputePipelineDescriptor& d,
                                                                 Ref<BWError>* error) {
  std::string message;
  const auto graph = graphOf(*d.computeFunction, message);
  const auto program = graph ? programFor(*graph, {}, false, message) : nullptr;
  if (!program) return BWError::set(error, kQRNErrorDomain, 1, message), false;
  code_->add(digestOf(*graph), quarnProcessorLevel(), program->object);
  if (!d.forEveryProcessor) return true;
  const int other = quarnProcessorLevel() == 4 ? 3 : 4;
  std::string object;
  if (!buildProgram(*graph, other, object, message)) return BWError::set(error, kQRNErrorDomain, 1, message), false;
  code_->add(digestOf(*graph), other, ObjectFile::of(std::move(object)));
  return true;
}

bool QRNBinaryArchive::serializeToURL(const Ref<BWURL>& url, Ref<BWError>* error) const {
  const std::string file = code_->write();
  const auto data = isNil() ? nullptr : BWData::withBytesNoCopy(file.data(), file.size());
  return data->writeToFile(url->path(), error);
}
