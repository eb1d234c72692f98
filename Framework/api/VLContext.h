#pragma once
#include <atomic>
#include <functional>
#include <vector>

#include "Basework/Array.h"
#include "Basework/Error.h"
#include "Velorin/VLContextOptions.h"
#include "Velorin/VLImage.h"

class DQPixelBuffer;
class LXContext;
class LXLContext;
class LXLPixelFormat;
class LXLayer;
class QRNCommandBuffer;
class QRNCommandQueue;
class QRNDevice;
class VLFilter;
class VLRenderDestination;
class VLRenderTask;
namespace VL {
class Context;
struct ContextOptions;
}  // namespace VL

// Renders images into memory. Any thread may use a context; renders on one context take turns, and each uses all
// processors. What contexts keep between renders makes the next one faster, so a program has one or a few. Nothing that
// a render calls, such as an image's provider block, renders on the same context.
class VLContext : public BWObject {
  BW_CLASS(VLContext)
  VLContext();  // the stand-in for no context; context() makes one
  static Ref<VLContext> context() { return contextWithOptions(nullptr); }
  // The options are those of VLContextOptions.h. Nil, with a message in the log, for a colour space that can't be used.
  static Ref<VLContext> contextWithOptions(const Ref<BWDictionary>&);
  // On a device of <Quarn/Quarn.h>; or on a queue, where renders then take their places among the caller's own work.
  // Handlers of a queue's command buffers take turns with those of its renders, so they never wait for one.
  static Ref<VLContext> contextWithQRNDevice(const Ref<QRNDevice>&, const Ref<BWDictionary>& options = nullptr);
  static Ref<VLContext> contextWithQRNCommandQueue(const Ref<QRNCommandQueue>&,
                                                   const Ref<BWDictionary>& options = nullptr);
  // Draws into a bitmap of the 2-D graphics layer, in its colours unless the options name others.
  static Ref<VLContext> contextWithLXContext(const Ref<LXContext>&, const Ref<BWDictionary>& options = nullptr);
  // Renders with OpenGL, knows the textures of the caller's context (<WrapGL/Context.h>) and draws where
  // its matrices say. The pixel format may be nil; the colour space is that of the output. Nil for a context of the
  // core profile.
  static Ref<VLContext> contextWithLXLContext(const Ref<LXLContext>&, const Ref<LXLPixelFormat>&,
                                              const Ref<BWDictionary>& options = nullptr);
  static Ref<VLContext> contextWithLXLContext(const Ref<LXLContext>&, const Ref<LXLPixelFormat>&,
                                              const Ref<LXColorSpace>&, const Ref<BWDictionary>& options);
  // The same on a GPU that drives no display. Nil for an index that is not below the count.
  static uint32_t offlineGPUCount();
  static Ref<VLContext> contextForOfflineGPUAtIndex(uint32_t, const Ref<LXColorSpace>& = nullptr,
                                                    const Ref<BWDictionary>& options = nullptr,
                                                    const Ref<LXLContext>& shared = nullptr);
  static Ref<VLContext> offlineGPUAtIndex(uint32_t, const Ref<LXColorSpace>& = nullptr,
                                          const Ref<BWDictionary>& options = nullptr,
                                          const Ref<LXLContext>& shared = nullptr);

  // The pixels that the bounds cover, which are rounded down to whole ones; the topmost row first. With negative row
  // bytes the address is that of the topmost row, and the others lie before it. What an image doesn't cover of them
  // becomes clear, but one that lies wholly beside them leaves the memory untouched: clear it first if it is used
  // again. So it stays, with a message in the log, when the format, the colour space or the row bytes won't do. Without
  // a colour space, values are those of the working space. False when the render failed, as for lack of memory.
  bool render(const Ref<VLImage>&, void* bitmap, ptrdiff_t rowBytes, const LXRect& bounds, VLFormat,
              const Ref<LXColorSpace>&);
  // The bounds address the same pixels of the buffer as of the image.
  void render(const Ref<VLImage>&, const Ref<Plexa>&, const LXRect& bounds, const Ref<LXColorSpace>&);
  void render(const Ref<VLImage>&, const Ref<DQPixelBuffer>&, const LXRect& bounds, const Ref<LXColorSpace>&);
  void render(const Ref<VLImage>&, const Ref<DQPixelBuffer>&);  // the whole buffer, in its own colour space
  // Does not wait: the work goes into the command buffer, which the caller commits, or without one to the context's
  // queue. The bottom left corner of the bounds lands on the texture's first pixel. Contexts that don't render on the
  // GPU can only fill a texture over a surface, without a command buffer, and wait until it is filled.
  void render(const Ref<VLImage>&, const Ref<QRNTexture>&, const Ref<QRNCommandBuffer>&, const LXRect& bounds,
              const Ref<LXColorSpace>&);
  // With OpenGL, into a texture that has its storage: of GL_TEXTURE_2D, unless the target is GL_TEXTURE_RECTANGLE. The
  // bottom left corner of the bounds lands on its first pixel. What the caller's context does next sees the result.
  void render(const Ref<VLImage>&, uint32_t texture, const LXRect& bounds, const Ref<LXColorSpace>&);
  void render(const Ref<VLImage>&, uint32_t texture, uint32_t target, const LXRect& bounds, const Ref<LXColorSpace>&);

  // Draws into the context's own destination, scaled so that one rectangle covers the other. An enlarged part looks as
  // it does in the whole image, so what lies beside it has a share in its edge, unless the image is cropped first.
  virtual void drawImage(const Ref<VLImage>&, const LXRect& inRect, const LXRect& fromRect);
  void drawImage(const Ref<VLImage>&, LXPoint atPoint, const LXRect& fromRect);
  // The whole image, through the transform, as far as the bounds show it.
  void render(const Ref<VLImage>&);
  LXAffineTransform CTM() const;
  void setCTM(const LXAffineTransform&);
  virtual LXRect bounds() const;
  void setBounds(const LXRect&);
  // A clear layer of the 2-D graphics library, with 8 bits in the working space. Nil below half a pixel.
  Ref<LXLayer> createLXLayerWithSize(LXSize) const;
  // What drawing the image into the context's bounds reads of each of the others; empty when there is no image.
  std::vector<LXRect> measureRequirementsOf(const Ref<VLImage>&, const std::vector<Ref<VLImage>>& query) const;

  // For any destination, with an error when it fails and a report of what it cost. The image's origin lands in the
  // bottom left corner, or `fromRect` with its corner at the point. Pixels beside it stay. Nil when it can't start.
  Ref<VLRenderTask> startTaskToRender(const Ref<VLImage>&, const Ref<VLRenderDestination>&,
                                      Ref<BWError>* error = nullptr);
  Ref<VLRenderTask> startTaskToRender(const Ref<VLImage>&, const LXRect& fromRect, const Ref<VLRenderDestination>&,
                                      LXPoint atPoint, Ref<BWError>* error = nullptr);
  Ref<VLRenderTask> startTaskToClear(const Ref<VLRenderDestination>&, Ref<BWError>* error = nullptr);
  // Makes all programs of the render, so that the same render then waits for no compiler. Pixels are neither asked of
  // the image's sources nor written.
  bool prepareRender(const Ref<VLImage>&, const LXRect& fromRect, const Ref<VLRenderDestination>&, LXPoint atPoint,
                     Ref<BWError>* error = nullptr);

  // An image of the 2-D graphics layer, which other code and image files take; the caller's from then on. Pictures of
  // more than 4096 pixels to a side are rendered piece by piece when their pixels are asked for, unless `deferred`
  // says. Without a format and a space those of the context's output are taken. Nil, with a message in the log, when
  // they won't do.
  Ref<LXImage> createLXImage(const Ref<VLImage>&, const LXRect& fromRect);
  Ref<LXImage> createLXImage(const Ref<VLImage>&, const LXRect& fromRect, VLFormat);
  Ref<LXImage> createLXImage(const Ref<VLImage>&, const LXRect& fromRect, VLFormat, const Ref<LXColorSpace>&);
  Ref<LXImage> createLXImage(const Ref<VLImage>&, const LXRect& fromRect, VLFormat, const Ref<LXColorSpace>&,
                             bool deferred);
  // Told of each piece that was rendered, or why it wasn't.
  using RenderCallback = std::function<void(LXRect, Ref<BWError>)>;
  Ref<LXImage> createLXImage(const Ref<VLImage>&, const LXRect& fromRect, VLFormat, bool premultiplied,
                             const Ref<LXColorSpace>&, bool deferred, RenderCallback);

  // Image files, in memory or under a name that gets the whole file or none. They show the extent of the image. A gray
  // space wants a gray format; kVLFormatNil suits any. The options are those of VLImageRepresentation.h.
  Ref<BWData> PNGRepresentationOfImage(const Ref<VLImage>&, VLFormat, const Ref<LXColorSpace>&,
                                       const Ref<BWDictionary>& options = nullptr, Ref<BWError>* error = nullptr);
  Ref<BWData> TIFFRepresentationOfImage(const Ref<VLImage>&, VLFormat, const Ref<LXColorSpace>&,
                                        const Ref<BWDictionary>& options = nullptr, Ref<BWError>* error = nullptr);
  Ref<BWData> JPEGRepresentationOfImage(const Ref<VLImage>&, const Ref<LXColorSpace>&,
                                        const Ref<BWDictionary>& options = nullptr, Ref<BWError>* error = nullptr);
  Ref<BWData> HEIFRepresentationOfImage(const Ref<VLImage>&, VLFormat, const Ref<LXColorSpace>&,
                                        const Ref<BWDictionary>& options = nullptr, Ref<BWError>* error = nullptr);
  Ref<BWData> OpenEXRRepresentationOfImage(const Ref<VLImage>&, const Ref<BWDictionary>& options = nullptr,
                                           Ref<BWError>* error = nullptr);
  bool writePNGRepresentationOfImage(const Ref<VLImage>&, const Ref<BWURL>&, VLFormat, const Ref<LXColorSpace>&,
                                     const Ref<BWDictionary>& options = nullptr, Ref<BWError>* error = nullptr);
  bool writeTIFFRepresentationOfImage(const Ref<VLImage>&, const Ref<BWURL>&, VLFormat, const Ref<LXColorSpace>&,
                                      const Ref<BWDictionary>& options = nullptr, Ref<BWError>* error = nullptr);
  bool writeJPEGRepresentationOfImage(const Ref<VLImage>&, const Ref<BWURL>&, const Ref<LXColorSpace>&,
                                      const Ref<BWDictionary>& options = nullptr, Ref<BWError>* error = nullptr);
  bool writeHEIFRepresentationOfImage(const Ref<VLImage>&, const Ref<BWURL>&, VLFormat, const Ref<LXColorSpace>&,
                                      const Ref<BWDictionary>& options = nullptr, Ref<BWError>* error = nullptr);
  bool writeOpenEXRRepresentationOfImage(const Ref<VLImage>&, const Ref<BWURL>&,
                                         const Ref<BWDictionary>& options = nullptr, Ref<BWError>* error = nullptr);

  // With 10 bits and, for pictures brighter than white, how bright they are.
  Ref<BWData> HEIF10RepresentationOfImage(const Ref<VLImage>&, const Ref<LXColorSpace>&,
                                          const Ref<BWDictionary>& options = nullptr, Ref<BWError>* error = nullptr);
  bool writeHEIF10RepresentationOfImage(const Ref<VLImage>&, const Ref<BWURL>&, const Ref<LXColorSpace>&,
                                        const Ref<BWDictionary>& options = nullptr, Ref<BWError>* error = nullptr);

  // A table of colours run through the filters, for VLColorCubeWithColorSpace with the same space, which is device RGB
  // where none is given: dimension³ RGBA8 pixels, red fastest. Nil for dimensions below 2 and when nothing was
  // rendered.
  Ref<BWData> createColorCubeDataForFilters(const std::vector<Ref<VLFilter>>&, int dimension,
                                            const Ref<LXColorSpace>& = nullptr);

  // The filter VLDepthBlurEffect, set up for a portrait: its maps, what its metadata say of the shot, and the faces
  // that this context finds in it. Nil, with a message in the log, without a picture or a disparity. The options are
  // unused.
  BW_EXPORT Ref<VLFilter> depthBlurEffectFilterForImageURL(const Ref<BWURL>&,
                                                           const Ref<BWDictionary>& options = nullptr);
  BW_EXPORT Ref<VLFilter> depthBlurEffectFilterForImageData(const Ref<BWData>&,
                                                            const Ref<BWDictionary>& options = nullptr);
  // The mattes and the gain map may be nil. The orientation is 1 to 8, as image files have it.
  BW_EXPORT Ref<VLFilter> depthBlurEffectFilterForImage(const Ref<VLImage>&, const Ref<VLImage>& disparity,
                                                        const Ref<VLImage>& matte, int orientation,
                                                        const Ref<BWDictionary>& options = nullptr);
  BW_EXPORT Ref<VLFilter> depthBlurEffectFilterForImage(const Ref<VLImage>&, const Ref<VLImage>& disparity,
                                                        const Ref<VLImage>& matte, const Ref<VLImage>& hair,
                                                        int orientation, const Ref<BWDictionary>& options = nullptr);
  BW_EXPORT Ref<VLFilter> depthBlurEffectFilterForImage(const Ref<VLImage>&, const Ref<VLImage>& disparity,
                                                        const Ref<VLImage>& matte, const Ref<VLImage>& hair,
                                                        const Ref<VLImage>& glasses, const Ref<VLImage>& gainMap,
                                                        int orientation, const Ref<BWDictionary>& options = nullptr);

  LXSize inputImageMaximumSize() const;
  LXSize outputImageMaximumSize() const;
  uint64_t maximumInputImageSize() const;  // of a side
  uint64_t maximumOutputImageSize() const;
  void clearCaches();
  // For callers that make these calls; a context needs none of them.
  void reclaimResources() {}
  void invalidate() {}
  void flatten(const Ref<VLImage>&, const LXRect& fromRect, VLFormat, const Ref<LXColorSpace>&);
  // Ends all work that is under way on this context before its next pass: renders and files of all threads, which then
  // fail. Later ones are not affected.
  void abort();

  // Programs that were compiled ahead of time, so that a process that uses them starts without compiling. A run with
  // VL_HARVEST_BIN_ARCHIVE=1 writes such a file. It holds native code: load only what you would run. Contexts that are
  // made afterwards use all archives that are loaded. False, with a message in the log, for files that can't be used;
  // programs are compiled then, as are those that an archive lacks.
  static bool loadArchiveWithURL(const Ref<BWURL>&);  // its name is that of the file without its extension
  // "<name>_bin.quarnlib" and, where there is one, the library of its functions, "<name>.quarnlib".
  static bool loadArchiveWithName(const std::string& name, const Ref<BWURL>& folder);
  static bool loadArchive(const std::string& name);   // the same among the product's own files
  static void purgeArchive(const std::string& name);  // contexts that use it go on doing so
  static void clearArchives();
  static void testArchive(const std::string& name);  // logs whether one of the product's has the code of its library
  // The same, and this context uses the archive too. False for contexts that don't render on the GPU.
  bool addArchiveWithURL(const Ref<BWURL>&);
  bool addArchiveWithName(const std::string& name, const Ref<BWURL>& folder);
  bool addArchive(const std::string& name);

  VLFormat workingFormat() const;
  Ref<LXColorSpace> workingColorSpace() const;
  // The options that can be read and changed. A key or value that won't do is logged.
  Ref<BWObject> objectForKey(std::string_view key) const;
  void setObject(Any value, std::string_view key);

  static Ref<LXColorSpace> defaultWorkingColorSpace();
  static Ref<LXColorSpace> defaultRGBColorSpace();
  static Ref<LXColorSpace> defaultGrayColorSpace();

  // Which backend renders; the software renderer is none of them.
  bool isOpenGLBased() const;
  bool isOpenCLBased() const;
  bool isQuarnBased() const;  // else the next three are nil
  Ref<QRNDevice> device() const;
  Ref<QRNCommandQueue> internalCommandQueue() const;
  Ref<QRNCommandQueue> clientCommandQueue() const;  // the same, if the context was made with it

  uint32_t identifier() const;  // another for each context of the process
  std::string description() const override;

  // For the library. Its own contexts serve all threads, which don't wait for one another.
  static Ref<VLContext> _singletonContext();
  // One context for all who use the name. It keeps no intermediates.
  static Ref<VLContext> _cachedContext(const std::string& name, const Ref<BWDictionary>& options);
  static Ref<VLContext> _withInternalRepresentation(Ref<VL::Context>, const char* method);  // nil for none
  const Ref<VL::Context>& _internalContext() const { return context_; }
  Ref<VLContext> _createClone() const;   // the same settings with caches of its own, for renders at the same time
  Ref<VLContext> _CPUShadow();           // the software renderer with the same settings; this context if it is that
  bool _isGLBackedContext() const;       // it has a client's framebuffer to draw into
  void _insertEventMarker(const char*);  // for OpenGL debuggers
  static Ref<BWArray> _offlineGPUs();    // a dictionary for each, of "rendererID" and "displayMask"
  // Runs the block when it is this caller's turn, as one frame of the context that it gets: this one, or a clone of one
  // of the library's own.
  void _renderInTurn(const std::function<void(const Ref<VL::Context>&)>&);
  bool _isInsideOwnRender() const;  // where it can't render

 protected:
  explicit VLContext(Ref<VL::Context>);
  ~VLContext() override;
  template <class T, class... A>
  friend Ref<T> make(A&&...);

 private:
  enum class Purpose { Render, Prepare, Clear };
  Ref<VLRenderTask> start(const char* method, Purpose, Ref<VLImage>, const Ref<VLRenderDestination>&, Ref<BWError>*,
                          const LXRect& inRect = LXRectInfinite);
  enum class Deferred { No, Unspecified, Yes };
  Ref<LXImage> makeLXImage(const Ref<VLImage>&, const LXRect&, VLFormat, bool premultiplied, const Ref<LXColorSpace>&,
                           Deferred, const RenderCallback&);
  bool canRender(const char* method) const;
  void drawIntoFramebuffer(const Ref<VLImage>&, const LXRect& inRect, const LXRect& fromRect);
  Ref<VLRenderTask> renderTo(const char* method, const Ref<VLImage>&, const Ref<VLRenderDestination>&,
                             const LXRect& bounds, LXPoint at, const Ref<LXColorSpace>&);

  const Ref<VL::Context> context_;
  bool onClientQueue_ = false;
  bool isLibrarys_ = false;
  std::atomic<bool> isTaken_{false};  // one of the library's own is rendering
};

// What the cache of surfaces that all contexts share has held.
struct VLContextCache {
  static void resetStatistics();
  static uint64_t peakNonVolatileSize();  // bytes that the system could not have taken back
  static uint64_t currentNonVolatileSize();
  static uint64_t countAllocated();
  static float fillTime();  // seconds
  static Ref<BWArray> peakNonVolatileList();
};
