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

// Renders images. Thread-safe: renders on one context take turns, and each uses all CPU cores. A context keeps compiled
// programs and intermediates, which make later renders faster, so make one or a few for the whole application. Code
// that a render calls, such as an image's provider, must not render on the same context.
class VLContext : public BWObject {
  BW_CLASS(VLContext)
  VLContext();  // internal, for calls through an empty Ref; use context() instead
  static Ref<VLContext> context() { return contextWithOptions(nullptr); }
  // VLContextOptions.h has the options. Nil, with a message in the log, for a colour space that can't be used.
  static Ref<VLContext> contextWithOptions(const Ref<BWDictionary>&);
  // Render on a device of <Quarn/Quarn.h>; or on a command queue, where renders are ordered with your own work.
  // Completion handlers of that queue's command buffers must not wait for a render: its own handlers would never get
  // their turn.
  static Ref<VLContext> contextWithQRNDevice(const Ref<QRNDevice>&, const Ref<BWDictionary>& options = nullptr);
  static Ref<VLContext> contextWithQRNCommandQueue(const Ref<QRNCommandQueue>&,
                                                   const Ref<BWDictionary>& options = nullptr);
  // Draws into a bitmap of the 2-D graphics layer, in its colour space unless the options name another.
  static Ref<VLContext> contextWithLXContext(const Ref<LXContext>&, const Ref<BWDictionary>& options = nullptr);
  // Renders with OpenGL. The context can read the textures of yours (<WrapGL/Context.h>) and draws where its matrices
  // say. The pixel format may be nil; the colour space is that of the output. Nil for a context of the core profile.
  static Ref<VLContext> contextWithLXLContext(const Ref<LXLContext>&, const Ref<LXLPixelFormat>&,
                                              const Ref<BWDictionary>& options = nullptr);
  static Ref<VLContext> contextWithLXLContext(const Ref<LXLContext>&, const Ref<LXLPixelFormat>&,
                                              const Ref<LXColorSpace>&, const Ref<BWDictionary>& options);
  // Make OpenGL contexts on GPUs without a display. Nil if the index is not below offlineGPUCount().
  static uint32_t offlineGPUCount();
  static Ref<VLContext> contextForOfflineGPUAtIndex(uint32_t, const Ref<LXColorSpace>& = nullptr,
                                                    const Ref<BWDictionary>& options = nullptr,
                                                    const Ref<LXLContext>& shared = nullptr);
  static Ref<VLContext> offlineGPUAtIndex(uint32_t, const Ref<LXColorSpace>& = nullptr,
                                          const Ref<BWDictionary>& options = nullptr,
                                          const Ref<LXLContext>& shared = nullptr);

  // Renders the part of the image within `bounds` into memory, top row first. The bounds are rounded down to whole
  // pixels. `rowBytes`, the distance from one row to the next, is a multiple of 4; of 8 for half floats and two floats,
  // and of 16 for three and four floats. If it is negative, `bitmap` is the address of the top row, and the others lie
  // before it. Without a colour space, values are those of the working space. Pixels that the image doesn't cover
  // become transparent; but if it covers none at all, the memory stays as it was. Returns false, with a message in the
  // log, if the render fails or an argument isn't supported.
  bool render(const Ref<VLImage>&, void* bitmap, ptrdiff_t rowBytes, const LXRect& bounds, VLFormat,
              const Ref<LXColorSpace>&);
  // Pixels keep their positions: those at (x, y) of the image go to (x, y) of the buffer, counted from its bottom left.
  void render(const Ref<VLImage>&, const Ref<Plexa>&, const LXRect& bounds, const Ref<LXColorSpace>&);
  void render(const Ref<VLImage>&, const Ref<DQPixelBuffer>&, const LXRect& bounds, const Ref<LXColorSpace>&);
  void render(const Ref<VLImage>&, const Ref<DQPixelBuffer>&);  // fills the whole buffer, in its own colour space
  // Renders without waiting: the work goes into the command buffer, which you commit, or without one to the context's
  // queue. The texture's first pixel gets the bottom left corner of the bounds. Contexts that aren't `isQuarnBased()`
  // can only fill a texture over a surface, without a command buffer, and wait until that is done.
  void render(const Ref<VLImage>&, const Ref<QRNTexture>&, const Ref<QRNCommandBuffer>&, const LXRect& bounds,
              const Ref<LXColorSpace>&);
  // OpenGL contexts only. Renders into a texture whose storage is allocated. The target is GL_TEXTURE_2D by default, or
  // GL_TEXTURE_RECTANGLE. The texture's first pixel gets the bottom left corner of the bounds. Later commands of your
  // OpenGL context see the result.
  void render(const Ref<VLImage>&, uint32_t texture, const LXRect& bounds, const Ref<LXColorSpace>&);
  void render(const Ref<VLImage>&, uint32_t texture, uint32_t target, const LXRect& bounds, const Ref<LXColorSpace>&);

  // Draws `fromRect` of the image into the context's own destination, scaled to `inRect`. Where that enlarges, pixels
  // beside `fromRect` are mixed into its edge, as in a drawing of the whole image. To avoid that, crop the image first.
  virtual void drawImage(const Ref<VLImage>&, const LXRect& inRect, const LXRect& fromRect);
  void drawImage(const Ref<VLImage>&, LXPoint atPoint, const LXRect& fromRect);
  // Draws the whole image, transformed by the CTM, within the bounds.
  void render(const Ref<VLImage>&);
  LXAffineTransform CTM() const;
  void setCTM(const LXAffineTransform&);
  virtual LXRect bounds() const;
  void setBounds(const LXRect&);
  // Makes a transparent layer of the 2-D graphics layer, with 8 bits in the working space. Nil if a side is below half
  // a pixel.
  Ref<LXLayer> createLXLayerWithSize(LXSize) const;
  // Returns, for each image of `query`, the rectangle that is read when `image` is drawn into the context's bounds.
  // Empty if the image is nil.
  std::vector<LXRect> measureRequirementsOf(const Ref<VLImage>&, const std::vector<Ref<VLImage>>& query) const;

  // Start a render to any destination. The task tells errors and costs. The image's origin, or the corner of
  // `fromRect`, lands in the destination's bottom left corner, or at `atPoint`. Pixels beside the image keep their old
  // values. Nil, with an error, if the render can't start.
  Ref<VLRenderTask> startTaskToRender(const Ref<VLImage>&, const Ref<VLRenderDestination>&,
                                      Ref<BWError>* error = nullptr);
  Ref<VLRenderTask> startTaskToRender(const Ref<VLImage>&, const LXRect& fromRect, const Ref<VLRenderDestination>&,
                                      LXPoint atPoint, Ref<BWError>* error = nullptr);
  Ref<VLRenderTask> startTaskToClear(const Ref<VLRenderDestination>&, Ref<BWError>* error = nullptr);
  // Compiles the programs of a render, so that the same render needn't wait for the compiler. Reads no pixels of the
  // image's sources and writes none.
  bool prepareRender(const Ref<VLImage>&, const LXRect& fromRect, const Ref<VLRenderDestination>&, LXPoint atPoint,
                     Ref<BWError>* error = nullptr);

  // Make an image of the 2-D graphics layer, which image files and other code take. If a side has more than 4096
  // pixels, the pixels are rendered piece by piece when they are read; `deferred` overrides that. The format and the
  // colour space default to those of the context's output. Nil, with a message in the log, if they aren't supported.
  Ref<LXImage> createLXImage(const Ref<VLImage>&, const LXRect& fromRect);
  Ref<LXImage> createLXImage(const Ref<VLImage>&, const LXRect& fromRect, VLFormat);
  Ref<LXImage> createLXImage(const Ref<VLImage>&, const LXRect& fromRect, VLFormat, const Ref<LXColorSpace>&);
  Ref<LXImage> createLXImage(const Ref<VLImage>&, const LXRect& fromRect, VLFormat, const Ref<LXColorSpace>&,
                             bool deferred);
  // Called after each piece, with its rectangle and, if it failed, the error.
  using RenderCallback = std::function<void(LXRect, Ref<BWError>)>;
  Ref<LXImage> createLXImage(const Ref<VLImage>&, const LXRect& fromRect, VLFormat, bool premultiplied,
                             const Ref<LXColorSpace>&, bool deferred, RenderCallback);

  // Write the extent of an image as an image file, in memory or to a URL, where a failure leaves no partial file. A
  // gray colour space needs a gray format; kVLFormatNil chooses one that suits. VLImageRepresentation.h has the
  // options. They return nil or false, with an error, when they fail.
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

  // Write HEIF files with 10 bits per component. Files of HDR images also store the peak brightness.
  Ref<BWData> HEIF10RepresentationOfImage(const Ref<VLImage>&, const Ref<LXColorSpace>&,
                                          const Ref<BWDictionary>& options = nullptr, Ref<BWError>* error = nullptr);
  bool writeHEIF10RepresentationOfImage(const Ref<VLImage>&, const Ref<BWURL>&, const Ref<LXColorSpace>&,
                                        const Ref<BWDictionary>& options = nullptr, Ref<BWError>* error = nullptr);

  // Turns the filters into a lookup table for VLColorCubeWithColorSpace: dimension³ RGBA8 pixels, red fastest. Give
  // that filter the same colour space, or device RGB if you give none here. Nil if the dimension isn't between 2 and
  // 1024, or the render fails.
  Ref<BWData> createColorCubeDataForFilters(const std::vector<Ref<VLFilter>>&, int dimension,
                                            const Ref<LXColorSpace>& = nullptr);

  // Make a VLDepthBlurEffect filter for a portrait, with its depth map and mattes, the camera's settings from the
  // metadata, and the faces that this context finds. Nil, with a message in the log, without an image or a disparity
  // map. The options are ignored.
  BW_EXPORT Ref<VLFilter> depthBlurEffectFilterForImageURL(const Ref<BWURL>&,
                                                           const Ref<BWDictionary>& options = nullptr);
  BW_EXPORT Ref<VLFilter> depthBlurEffectFilterForImageData(const Ref<BWData>&,
                                                            const Ref<BWDictionary>& options = nullptr);
  // The mattes and the gain map may be nil. The orientation is 1 to 8, as in Exif.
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
  uint64_t maximumInputImageSize() const;  // the longest side, in pixels
  uint64_t maximumOutputImageSize() const;
  void clearCaches();
  // The following three functions do nothing.
  void reclaimResources() {}
  void invalidate() {}
  void flatten(const Ref<VLImage>&, const LXRect& fromRect, VLFormat, const Ref<LXColorSpace>&);
  // Cancels all renders and files in progress on this context, on any thread, before their next pass: they fail. Later
  // ones aren't affected.
  void abort();

  // Archives of programs that were compiled ahead of time, so that a process needn't wait for the compiler. A process
  // that runs with VL_HARVEST_BIN_ARCHIVE=1 writes one. They hold native code: load only files that you trust. All
  // contexts made afterwards use all loaded archives, and compile what these lack. False, with a message in the log, if
  // a file can't be used.
  static bool loadArchiveWithURL(const Ref<BWURL>&);  // the archive is named as the file, without its extension
  // "<name>_bin.quarnlib" and, where there is one, the library of its functions, "<name>.quarnlib".
  static bool loadArchiveWithName(const std::string& name, const Ref<BWURL>& folder);
  static bool loadArchive(const std::string& name);   // loads an archive that comes with the library
  static void purgeArchive(const std::string& name);  // contexts that already use the archive keep it
  static void clearArchives();
  // For an archive that comes with the library: logs whether it has native code for its functions.
  static void testArchive(const std::string& name);
  // Load an archive like the functions above, and use it in this context too. False unless `isQuarnBased()`.
  bool addArchiveWithURL(const Ref<BWURL>&);
  bool addArchiveWithName(const std::string& name, const Ref<BWURL>& folder);
  bool addArchive(const std::string& name);

  VLFormat workingFormat() const;
  Ref<LXColorSpace> workingColorSpace() const;
  // Read and change the options that VLContextOptions.h marks *. Unknown keys and unsuitable values are logged.
  Ref<BWObject> objectForKey(std::string_view key) const;
  void setObject(Any value, std::string_view key);

  static Ref<LXColorSpace> defaultWorkingColorSpace();
  static Ref<LXColorSpace> defaultRGBColorSpace();
  static Ref<LXColorSpace> defaultGrayColorSpace();

  // Which backend renders. All are false for the software renderer.
  bool isOpenGLBased() const;
  bool isOpenCLBased() const;
  bool isQuarnBased() const;  // if false, the next three functions return nil
  Ref<QRNDevice> device() const;
  Ref<QRNCommandQueue> internalCommandQueue() const;
  Ref<QRNCommandQueue> clientCommandQueue() const;  // the queue that you made the context with, or else nil

  uint32_t identifier() const;  // unique in the process
  std::string description() const override;

  // For the library. Its own contexts serve all threads: while one is busy, other callers get a clone of it.
  static Ref<VLContext> _singletonContext();
  // Returns the shared context of that name, which keeps no intermediates.
  static Ref<VLContext> _cachedContext(const std::string& name, const Ref<BWDictionary>& options);
  // Nil if the internal context is nil.
  static Ref<VLContext> _withInternalRepresentation(Ref<VL::Context>, const char* method);
  const Ref<VL::Context>& _internalContext() const { return context_; }
  // Has the same settings and its own caches, so that both can render at the same time.
  Ref<VLContext> _createClone() const;
  Ref<VLContext> _CPUShadow();      // the software renderer with the same settings, or this context if it has no device
  bool _isGLBackedContext() const;  // whether it draws into the framebuffer of an application's context
  void _insertEventMarker(const char*);  // adds a marker for OpenGL debuggers
  static Ref<BWArray> _offlineGPUs();    // for each GPU, "rendererID" and "displayMask"
  // Waits for this caller's turn, then runs the block as one frame. The block gets the context to use: this one or, if
  // it is a busy one of the library's own, a clone.
  void _renderInTurn(const std::function<void(const Ref<VL::Context>&)>&);
  // Whether this thread is inside a render of this context, and so can't start another.
  bool _isInsideOwnRender() const;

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
  std::atomic<bool> isTaken_{false};  // a context of the library's own is rendering
};

// Statistics of the surface cache that all contexts share.
struct VLContextCache {
  static void resetStatistics();
  static uint64_t peakNonVolatileSize();  // the most bytes that the system could not reclaim at any time
  static uint64_t currentNonVolatileSize();
  static uint64_t countAllocated();
  static float fillTime();  // seconds
  static Ref<BWArray> peakNonVolatileList();
};
