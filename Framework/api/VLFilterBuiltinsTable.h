// One row for each typed constructor: its name, the name of the filter that it makes, and that filter's inputs as
// VLFilterProperties.h has them. Include VLFilterBuiltins.h instead of this file, which needs a definition of
// VL_BUILTIN.

// Gradients.
VL_BUILTIN(gaussianGradientFilter, "VLGaussianGradient", Center, Color0, Color1, Radius)
VL_BUILTIN(hueSaturationValueGradientFilter, "VLHueSaturationValueGradient", Value, Radius, Softness, Dither,
           ColorSpace)
VL_BUILTIN(linearGradientFilter, "VLLinearGradient", Point0, Point1, Color0, Color1)
VL_BUILTIN(radialGradientFilter, "VLRadialGradient", Center, Radius0, Radius1, Color0, Color1)
VL_BUILTIN(smoothLinearGradientFilter, "VLSmoothLinearGradient", Point0, Point1, Color0, Color1)

// Sharpening.
VL_BUILTIN(sharpenLuminanceFilter, "VLSharpenLuminance", InputImage, Sharpness, Radius)
VL_BUILTIN(unsharpMaskFilter, "VLUnsharpMask", InputImage, Radius, Intensity)

// Halftone screens.
VL_BUILTIN(circularScreenFilter, "VLCircularScreen", InputImage, Center, Width, Sharpness)
VL_BUILTIN(CMYKHalftone, "VLCMYKHalftone", InputImage, Center, Width, Angle, Sharpness, GrayComponentReplacement,
           UnderColorRemoval)
VL_BUILTIN(dotScreenFilter, "VLDotScreen", InputImage, Center, Angle, Width, Sharpness)
VL_BUILTIN(hatchedScreenFilter, "VLHatchedScreen", InputImage, Center, Angle, Width, Sharpness)
VL_BUILTIN(lineScreenFilter, "VLLineScreen", InputImage, Center, Angle, Width, Sharpness)

// Geometry.
VL_BUILTIN(bicubicScaleTransformFilter, "VLBicubicScaleTransform", InputImage, Scale, AspectRatio, ParameterB,
           ParameterC)
VL_BUILTIN(edgePreserveUpsampleFilter, "VLEdgePreserveUpsampleFilter", InputImage, SmallImage, SpatialSigma, LumaSigma)
VL_BUILTIN(keystoneCorrectionCombinedFilter, "VLKeystoneCorrectionCombined", InputImage, FocalLength, TopLeft, TopRight,
           BottomRight, BottomLeft)
VL_BUILTIN(keystoneCorrectionHorizontalFilter, "VLKeystoneCorrectionHorizontal", InputImage, FocalLength, TopLeft,
           TopRight, BottomRight, BottomLeft)
VL_BUILTIN(keystoneCorrectionVerticalFilter, "VLKeystoneCorrectionVertical", InputImage, FocalLength, TopLeft, TopRight,
           BottomRight, BottomLeft)
VL_BUILTIN(lanczosScaleTransformFilter, "VLLanczosScaleTransform", InputImage, Scale, AspectRatio)
VL_BUILTIN(maximumScaleTransformFilter, "VLMaximumScaleTransform", InputImage, Scale, AspectRatio)
VL_BUILTIN(perspectiveCorrectionFilter, "VLPerspectiveCorrection", InputImage, TopLeft, TopRight, BottomRight,
           BottomLeft, Crop)
VL_BUILTIN(perspectiveRotateFilter, "VLPerspectiveRotate", InputImage, FocalLength, Pitch, Yaw, Roll)
VL_BUILTIN(perspectiveTransformFilter, "VLPerspectiveTransform", InputImage, TopLeft, TopRight, BottomRight, BottomLeft)
VL_BUILTIN(perspectiveTransformWithExtentFilter, "VLPerspectiveTransformWithExtent", InputImage, Extent, TopLeft,
           TopRight, BottomRight, BottomLeft)
VL_BUILTIN(straightenFilter, "VLStraightenFilter", InputImage, Angle)

// Transitions.
VL_BUILTIN(accordionFoldTransitionFilter, "VLAccordionFoldTransition", InputImage, TargetImage, BottomHeight,
           NumberOfFolds, FoldShadowAmount, Time)
VL_BUILTIN(barsSwipeTransitionFilter, "VLBarsSwipeTransition", InputImage, TargetImage, Angle, Width, BarOffset, Time)
VL_BUILTIN(copyMachineTransitionFilter, "VLCopyMachineTransition", InputImage, TargetImage, Extent, Color, Time, Angle,
           Width, Opacity)
VL_BUILTIN(disintegrateWithMaskTransitionFilter, "VLDisintegrateWithMaskTransition", InputImage, TargetImage, MaskImage,
           Time, ShadowRadius, ShadowDensity, ShadowOffset)
VL_BUILTIN(dissolveTransitionFilter, "VLDissolveTransition", InputImage, TargetImage, Time)
VL_BUILTIN(flashTransitionFilter, "VLFlashTransition", InputImage, TargetImage, Center, Extent, Color, Time,
           MaxStriationRadius, StriationStrength, StriationContrast, FadeThreshold)
VL_BUILTIN(modTransitionFilter, "VLModTransition", InputImage, TargetImage, Center, Time, Angle, Radius, Compression)
VL_BUILTIN(pageCurlTransitionFilter, "VLPageCurlTransition", InputImage, TargetImage, BacksideImage, ShadingImage,
           Extent, Time, Angle, Radius)
VL_BUILTIN(pageCurlWithShadowTransitionFilter, "VLPageCurlWithShadowTransition", InputImage, TargetImage, BacksideImage,
           Extent, Time, Angle, Radius, ShadowSize, ShadowAmount, ShadowExtent)
VL_BUILTIN(rippleTransitionFilter, "VLRippleTransition", InputImage, TargetImage, ShadingImage, Center, Extent, Time,
           Width, Scale)
VL_BUILTIN(swipeTransitionFilter, "VLSwipeTransition", InputImage, TargetImage, Extent, Color, Time, Angle, Width,
           Opacity)

// Compositing and blend modes.
VL_BUILTIN(additionCompositingFilter, "VLAdditionCompositing", InputImage, BackgroundImage)
VL_BUILTIN(colorBlendModeFilter, "VLColorBlendMode", InputImage, BackgroundImage)
VL_BUILTIN(colorBurnBlendModeFilter, "VLColorBurnBlendMode", InputImage, BackgroundImage)
VL_BUILTIN(colorDodgeBlendModeFilter, "VLColorDodgeBlendMode", InputImage, BackgroundImage)
VL_BUILTIN(darkenBlendModeFilter, "VLDarkenBlendMode", InputImage, BackgroundImage)
VL_BUILTIN(differenceBlendModeFilter, "VLDifferenceBlendMode", InputImage, BackgroundImage)
VL_BUILTIN(divideBlendModeFilter, "VLDivideBlendMode", InputImage, BackgroundImage)
VL_BUILTIN(exclusionBlendModeFilter, "VLExclusionBlendMode", InputImage, BackgroundImage)
VL_BUILTIN(hardLightBlendModeFilter, "VLHardLightBlendMode", InputImage, BackgroundImage)
VL_BUILTIN(hueBlendModeFilter, "VLHueBlendMode", InputImage, BackgroundImage)
VL_BUILTIN(lightenBlendModeFilter, "VLLightenBlendMode", InputImage, BackgroundImage)
VL_BUILTIN(linearBurnBlendModeFilter, "VLLinearBurnBlendMode", InputImage, BackgroundImage)
VL_BUILTIN(linearDodgeBlendModeFilter, "VLLinearDodgeBlendMode", InputImage, BackgroundImage)
VL_BUILTIN(linearLightBlendModeFilter, "VLLinearLightBlendMode", InputImage, BackgroundImage)
VL_BUILTIN(luminosityBlendModeFilter, "VLLuminosityBlendMode", InputImage, BackgroundImage)
VL_BUILTIN(maximumCompositingFilter, "VLMaximumCompositing", InputImage, BackgroundImage)
VL_BUILTIN(minimumCompositingFilter, "VLMinimumCompositing", InputImage, BackgroundImage)
VL_BUILTIN(multiplyBlendModeFilter, "VLMultiplyBlendMode", InputImage, BackgroundImage)
VL_BUILTIN(multiplyCompositingFilter, "VLMultiplyCompositing", InputImage, BackgroundImage)
VL_BUILTIN(overlayBlendModeFilter, "VLOverlayBlendMode", InputImage, BackgroundImage)
VL_BUILTIN(pinLightBlendModeFilter, "VLPinLightBlendMode", InputImage, BackgroundImage)
VL_BUILTIN(saturationBlendModeFilter, "VLSaturationBlendMode", InputImage, BackgroundImage)
VL_BUILTIN(screenBlendModeFilter, "VLScreenBlendMode", InputImage, BackgroundImage)
VL_BUILTIN(softLightBlendModeFilter, "VLSoftLightBlendMode", InputImage, BackgroundImage)
VL_BUILTIN(sourceAtopCompositingFilter, "VLSourceAtopCompositing", InputImage, BackgroundImage)
VL_BUILTIN(sourceInCompositingFilter, "VLSourceInCompositing", InputImage, BackgroundImage)
VL_BUILTIN(sourceOutCompositingFilter, "VLSourceOutCompositing", InputImage, BackgroundImage)
VL_BUILTIN(sourceOverCompositingFilter, "VLSourceOverCompositing", InputImage, BackgroundImage)
VL_BUILTIN(subtractBlendModeFilter, "VLSubtractBlendMode", InputImage, BackgroundImage)
VL_BUILTIN(vividLightBlendModeFilter, "VLVividLightBlendMode", InputImage, BackgroundImage)

// Colour adjustments.
VL_BUILTIN(colorAbsoluteDifferenceFilter, "VLColorAbsoluteDifference", InputImage, InputImage2, Image2)
VL_BUILTIN(colorClampFilter, "VLColorClamp", InputImage, MinComponents, MaxComponents)
VL_BUILTIN(colorControlsFilter, "VLColorControls", InputImage, Saturation, Brightness, Contrast)
VL_BUILTIN(colorMatrixFilter, "VLColorMatrix", InputImage, RedVector, GreenVector, BlueVector, AlphaVector, BiasVector)
VL_BUILTIN(colorPolynomialFilter, "VLColorPolynomial", InputImage, RedCoefficients, GreenCoefficients, BlueCoefficients,
           AlphaCoefficients)
VL_BUILTIN(colorThresholdFilter, "VLColorThreshold", InputImage, Threshold)
VL_BUILTIN(colorThresholdOtsuFilter, "VLColorThresholdOtsu", InputImage)
VL_BUILTIN(depthToDisparityFilter, "VLDepthToDisparity", InputImage)
VL_BUILTIN(disparityToDepthFilter, "VLDisparityToDepth", InputImage)
VL_BUILTIN(exposureAdjustFilter, "VLExposureAdjust", InputImage, ExposureValue)
VL_BUILTIN(gammaAdjustFilter, "VLGammaAdjust", InputImage, Power)
VL_BUILTIN(hueAdjustFilter, "VLHueAdjust", InputImage, Angle)
VL_BUILTIN(linearToSRGBToneCurveFilter, "VLLinearToSRGBToneCurve", InputImage)
VL_BUILTIN(sRGBToneCurveToLinearFilter, "VLSRGBToneCurveToLinear", InputImage)
VL_BUILTIN(temperatureAndTintFilter, "VLTemperatureAndTint", InputImage, Neutral, TargetNeutral)
VL_BUILTIN(toneCurveFilter, "VLToneCurve", InputImage, Point0, Point1, Point2, Point3, Point4)
VL_BUILTIN(toneMapHeadroomFilter, "VLToneMapHeadroom", InputImage, SourceHeadroom, TargetHeadroom)
VL_BUILTIN(vibranceFilter, "VLVibrance", InputImage, Amount)
VL_BUILTIN(whitePointAdjustFilter, "VLWhitePointAdjust", InputImage, Color)

// Colour effects.
VL_BUILTIN(colorCrossPolynomialFilter, "VLColorCrossPolynomial", InputImage, RedCoefficients, GreenCoefficients,
           BlueCoefficients)
VL_BUILTIN(colorCubeFilter, "VLColorCube", InputImage, CubeDimension, CubeData, Extrapolate)
VL_BUILTIN(colorCubesMixedWithMaskFilter, "VLColorCubesMixedWithMask", InputImage, MaskImage, CubeDimension, Cube0Data,
           Cube1Data, ColorSpace, Extrapolate)
VL_BUILTIN(colorCubeWithColorSpaceFilter, "VLColorCubeWithColorSpace", InputImage, CubeDimension, CubeData, ColorSpace,
           Extrapolate)
VL_BUILTIN(colorCurvesFilter, "VLColorCurves", InputImage, CurvesData, CurvesDomain, ColorSpace)
VL_BUILTIN(colorInvertFilter, "VLColorInvert", InputImage)
VL_BUILTIN(colorMapFilter, "VLColorMap", InputImage, GradientImage)
VL_BUILTIN(colorMonochromeFilter, "VLColorMonochrome", InputImage, Color, Intensity)
VL_BUILTIN(colorPosterizeFilter, "VLColorPosterize", InputImage, Levels)
VL_BUILTIN(convertLabToRGBFilter, "VLConvertLabToRGB", InputImage, Normalize)
VL_BUILTIN(convertRGBtoLabFilter, "VLConvertRGBtoLab", InputImage, Normalize)
VL_BUILTIN(ditherFilter, "VLDither", InputImage, Intensity)
VL_BUILTIN(documentEnhancerFilter, "VLDocumentEnhancer", InputImage, Amount)
VL_BUILTIN(falseColorFilter, "VLFalseColor", InputImage, Color0, Color1)
VL_BUILTIN(LabDeltaE, "VLLabDeltaE", InputImage, Image2)
VL_BUILTIN(maskToAlphaFilter, "VLMaskToAlpha", InputImage)
VL_BUILTIN(maximumComponentFilter, "VLMaximumComponent", InputImage)
VL_BUILTIN(minimumComponentFilter, "VLMinimumComponent", InputImage)
VL_BUILTIN(paletteCentroidFilter, "VLPaletteCentroid", InputImage, PaletteImage, Perceptual)
VL_BUILTIN(palettizeFilter, "VLPalettize", InputImage, PaletteImage, Perceptual)
VL_BUILTIN(photoEffectChromeFilter, "VLPhotoEffectChrome", InputImage, Extrapolate)
VL_BUILTIN(photoEffectFadeFilter, "VLPhotoEffectFade", InputImage, Extrapolate)
VL_BUILTIN(photoEffectInstantFilter, "VLPhotoEffectInstant", InputImage, Extrapolate)
VL_BUILTIN(photoEffectMonoFilter, "VLPhotoEffectMono", InputImage, Extrapolate)
VL_BUILTIN(photoEffectNoirFilter, "VLPhotoEffectNoir", InputImage, Extrapolate)
VL_BUILTIN(photoEffectProcessFilter, "VLPhotoEffectProcess", InputImage, Extrapolate)
VL_BUILTIN(photoEffectTonalFilter, "VLPhotoEffectTonal", InputImage, Extrapolate)
VL_BUILTIN(photoEffectTransferFilter, "VLPhotoEffectTransfer", InputImage, Extrapolate)
VL_BUILTIN(sepiaToneFilter, "VLSepiaTone", InputImage, Intensity)
VL_BUILTIN(thermalFilter, "VLThermal", InputImage)
VL_BUILTIN(vignetteEffectFilter, "VLVignetteEffect", InputImage, Center, Radius, Intensity, Falloff)
VL_BUILTIN(vignetteFilter, "VLVignette", InputImage, Intensity, Radius)
VL_BUILTIN(xRayFilter, "VLXRay", InputImage)

// Distortions.
VL_BUILTIN(bumpDistortionFilter, "VLBumpDistortion", InputImage, Center, Radius, Scale)
VL_BUILTIN(bumpDistortionLinearFilter, "VLBumpDistortionLinear", InputImage, Center, Radius, Angle, Scale)
VL_BUILTIN(circleSplashDistortionFilter, "VLCircleSplashDistortion", InputImage, Center, Radius)
VL_BUILTIN(circularWrapFilter, "VLCircularWrap", InputImage, Center, Radius, Angle)
VL_BUILTIN(displacementDistortionFilter, "VLDisplacementDistortion", InputImage, DisplacementImage, Scale)
VL_BUILTIN(drosteFilter, "VLDroste", InputImage, InsetPoint0, InsetPoint1, Strands, Periodicity, Rotation, Zoom)
VL_BUILTIN(glassDistortionFilter, "VLGlassDistortion", InputImage, TextureImage, Center, Scale)
VL_BUILTIN(glassLozengeFilter, "VLGlassLozenge", InputImage, Point0, Point1, Radius, Refraction)
VL_BUILTIN(holeDistortionFilter, "VLHoleDistortion", InputImage, Center, Radius)
VL_BUILTIN(lightTunnelFilter, "VLLightTunnel", InputImage, Center, Rotation, Radius)
VL_BUILTIN(ninePartStretchedFilter, "VLNinePartStretched", InputImage, Breakpoint0, Breakpoint1, GrowAmount)
VL_BUILTIN(ninePartTiledFilter, "VLNinePartTiled", InputImage, Breakpoint0, Breakpoint1, GrowAmount, FlipYTiles)
VL_BUILTIN(pinchDistortionFilter, "VLPinchDistortion", InputImage, Center, Radius, Scale)
VL_BUILTIN(stretchCropFilter, "VLStretchCrop", InputImage, SizeAsPoint, CropAmount, CenterStretchAmount)
VL_BUILTIN(torusLensDistortionFilter, "VLTorusLensDistortion", InputImage, Center, Radius, Width, Refraction)
VL_BUILTIN(twirlDistortionFilter, "VLTwirlDistortion", InputImage, Center, Radius, Angle)
VL_BUILTIN(vortexDistortionFilter, "VLVortexDistortion", InputImage, Center, Radius, Angle)

// Tiles.
VL_BUILTIN(affineClampFilter, "VLAffineClamp", InputImage, Transform)
VL_BUILTIN(affineTileFilter, "VLAffineTile", InputImage, Transform)
VL_BUILTIN(eightfoldReflectedTileFilter, "VLEightfoldReflectedTile", InputImage, Center, Angle, Width)
VL_BUILTIN(fourfoldReflectedTileFilter, "VLFourfoldReflectedTile", InputImage, Center, Angle, Width, AcuteAngle)
VL_BUILTIN(fourfoldRotatedTileFilter, "VLFourfoldRotatedTile", InputImage, Center, Angle, Width)
VL_BUILTIN(fourfoldTranslatedTileFilter, "VLFourfoldTranslatedTile", InputImage, Center, Angle, Width, AcuteAngle)
VL_BUILTIN(glideReflectedTileFilter, "VLGlideReflectedTile", InputImage, Center, Angle, Width)
VL_BUILTIN(kaleidoscopeFilter, "VLKaleidoscope", InputImage, Count, Center, Angle)
VL_BUILTIN(opTileFilter, "VLOpTile", InputImage, Center, Scale, Angle, Width)
VL_BUILTIN(parallelogramTileFilter, "VLParallelogramTile", InputImage, Center, Angle, AcuteAngle, Width)
VL_BUILTIN(perspectiveTileFilter, "VLPerspectiveTile", InputImage, TopLeft, TopRight, BottomRight, BottomLeft)
VL_BUILTIN(sixfoldReflectedTileFilter, "VLSixfoldReflectedTile", InputImage, Center, Angle, Width)
VL_BUILTIN(sixfoldRotatedTileFilter, "VLSixfoldRotatedTile", InputImage, Center, Angle, Width)
VL_BUILTIN(triangleKaleidoscopeFilter, "VLTriangleKaleidoscope", InputImage, Point, Size, Rotation, Decay)
VL_BUILTIN(triangleTileFilter, "VLTriangleTile", InputImage, Center, Angle, Width)
VL_BUILTIN(twelvefoldReflectedTileFilter, "VLTwelvefoldReflectedTile", InputImage, Center, Angle, Width)

// Generators.
VL_BUILTIN(attributedTextImageGeneratorFilter, "VLAttributedTextImageGenerator", AttributedText, ScaleFactor, Padding)
VL_BUILTIN(aztecCodeGeneratorFilter, "VLAztecCodeGenerator", Message, CorrectionLevel, Layers, CompactStyle)
VL_BUILTIN(barcodeGeneratorFilter, "VLBarcodeGenerator", BarcodeDescriptor)
VL_BUILTIN(blurredRectangleGeneratorFilter, "VLBlurredRectangleGenerator", Extent, Sigma, Color)
VL_BUILTIN(checkerboardGeneratorFilter, "VLCheckerboardGenerator", Center, Color0, Color1, Width, Sharpness)
VL_BUILTIN(code128BarcodeGeneratorFilter, "VLCode128BarcodeGenerator", Message, QuietSpace, BarcodeHeight)
VL_BUILTIN(lenticularHaloGeneratorFilter, "VLLenticularHaloGenerator", Center, Color, HaloRadius, HaloWidth,
           HaloOverlap, StriationStrength, StriationContrast, Time)
VL_BUILTIN(meshGeneratorFilter, "VLMeshGenerator", Width, Color, Mesh)
VL_BUILTIN(PDF417BarcodeGenerator, "VLPDF417BarcodeGenerator", Message, MinWidth, MaxWidth, MinHeight, MaxHeight,
           DataColumns, Rows, PreferredAspectRatio, CompactionMode, CompactStyle, CorrectionLevel,
           AlwaysSpecifyCompaction)
VL_BUILTIN(QRCodeGenerator, "VLQRCodeGenerator", Message, CorrectionLetter)
VL_BUILTIN(randomGeneratorFilter, "VLRandomGenerator")
VL_BUILTIN(roundedRectangleGeneratorFilter, "VLRoundedRectangleGenerator", Extent, Radius, Color)
VL_BUILTIN(roundedRectangleStrokeGeneratorFilter, "VLRoundedRectangleStrokeGenerator", Extent, Radius, Width, Color)
VL_BUILTIN(starShineGeneratorFilter, "VLStarShineGenerator", Center, Color, Radius, CrossScale, CrossAngle,
           CrossOpacity, CrossWidth, Epsilon)
VL_BUILTIN(stripesGeneratorFilter, "VLStripesGenerator", Center, Color0, Color1, Width, Sharpness)
VL_BUILTIN(sunbeamsGeneratorFilter, "VLSunbeamsGenerator", Center, Color, SunRadius, MaxStriationRadius,
           StriationStrength, StriationContrast, Time)
VL_BUILTIN(textImageGeneratorFilter, "VLTextImageGenerator", Text, FontName, FontSize, ScaleFactor, Padding)

// Stylising.
VL_BUILTIN(blendWithAlphaMaskFilter, "VLBlendWithAlphaMask", InputImage, BackgroundImage, MaskImage)
VL_BUILTIN(blendWithBlueMaskFilter, "VLBlendWithBlueMask", InputImage, BackgroundImage, MaskImage)
VL_BUILTIN(blendWithMaskFilter, "VLBlendWithMask", InputImage, BackgroundImage, MaskImage)
VL_BUILTIN(blendWithRedMaskFilter, "VLBlendWithRedMask", InputImage, BackgroundImage, MaskImage)
VL_BUILTIN(bloomFilter, "VLBloom", InputImage, Radius, Intensity)
VL_BUILTIN(cannyEdgeDetectorFilter, "VLCannyEdgeDetector", InputImage, GaussianSigma, Perceptual, ThresholdHigh,
           ThresholdLow, HysteresisPasses)
VL_BUILTIN(comicEffectFilter, "VLComicEffect", InputImage)
VL_BUILTIN(convolution3X3Filter, "VLConvolution3X3", InputImage, Weights, Bias)
VL_BUILTIN(convolution5X5Filter, "VLConvolution5X5", InputImage, Weights, Bias)
VL_BUILTIN(convolution7X7Filter, "VLConvolution7X7", InputImage, Weights, Bias)
VL_BUILTIN(convolution9HorizontalFilter, "VLConvolution9Horizontal", InputImage, Weights, Bias)
VL_BUILTIN(convolution9VerticalFilter, "VLConvolution9Vertical", InputImage, Weights, Bias)
VL_BUILTIN(convolutionRGB3X3Filter, "VLConvolutionRGB3X3", InputImage, Weights, Bias)
VL_BUILTIN(convolutionRGB5X5Filter, "VLConvolutionRGB5X5", InputImage, Weights, Bias)
VL_BUILTIN(convolutionRGB7X7Filter, "VLConvolutionRGB7X7", InputImage, Weights, Bias)
VL_BUILTIN(convolutionRGB9HorizontalFilter, "VLConvolutionRGB9Horizontal", InputImage, Weights, Bias)
VL_BUILTIN(convolutionRGB9VerticalFilter, "VLConvolutionRGB9Vertical", InputImage, Weights, Bias)
VL_BUILTIN(crystallizeFilter, "VLCrystallize", InputImage, Radius, Center)
VL_BUILTIN(depthOfFieldFilter, "VLDepthOfField", InputImage, Point0, Point1, Saturation, UnsharpMaskRadius,
           UnsharpMaskIntensity, Radius)
VL_BUILTIN(edgesFilter, "VLEdges", InputImage, Intensity)
VL_BUILTIN(edgeWorkFilter, "VLEdgeWork", InputImage, Radius)
VL_BUILTIN(gaborGradientsFilter, "VLGaborGradients", InputImage)
VL_BUILTIN(gloomFilter, "VLGloom", InputImage, Radius, Intensity)
VL_BUILTIN(heightFieldFromMaskFilter, "VLHeightFieldFromMask", InputImage, Radius)
VL_BUILTIN(hexagonalPixellateFilter, "VLHexagonalPixellate", InputImage, Center, Scale)
VL_BUILTIN(highlightShadowAdjustFilter, "VLHighlightShadowAdjust", InputImage, Radius, ShadowAmount, HighlightAmount)
VL_BUILTIN(lineOverlayFilter, "VLLineOverlay", InputImage, NoiseReductionLevel, NoiseReductionSharpness, EdgeIntensity,
           Threshold, Contrast)
VL_BUILTIN(mixFilter, "VLMix", InputImage, BackgroundImage, Amount)
VL_BUILTIN(neuralisModelFilter, "VLNeuralisModelFilter", InputImage, Model, HeadIndex, SoftmaxNormalization)
VL_BUILTIN(personSegmentationFilter, "VLPersonSegmentation", InputImage, QualityLevel)
VL_BUILTIN(pixellateFilter, "VLPixellate", InputImage, Center, Scale)
VL_BUILTIN(pointillizeFilter, "VLPointillize", InputImage, Radius, Center)
VL_BUILTIN(saliencyMapFilter, "VLSaliencyMapFilter", InputImage)
VL_BUILTIN(shadedMaterialFilter, "VLShadedMaterial", InputImage, ShadingImage, Scale)
VL_BUILTIN(sobelGradientsFilter, "VLSobelGradients", InputImage)
VL_BUILTIN(spotColorFilter, "VLSpotColor", InputImage, CenterColor1, ReplacementColor1, Closeness1, Contrast1,
           CenterColor2, ReplacementColor2, Closeness2, Contrast2, CenterColor3, ReplacementColor3, Closeness3,
           Contrast3)
VL_BUILTIN(spotLightFilter, "VLSpotLight", InputImage, LightPosition, LightPointsAt, Brightness, Concentration, Color)

// Blurs.
VL_BUILTIN(bokehBlurFilter, "VLBokehBlur", InputImage, Radius, RingAmount, RingSize, Softness)
VL_BUILTIN(boxBlurFilter, "VLBoxBlur", InputImage, Radius)
VL_BUILTIN(discBlurFilter, "VLDiscBlur", InputImage, Radius)
VL_BUILTIN(gaussianBlurFilter, "VLGaussianBlur", InputImage, Radius)
VL_BUILTIN(maskedVariableBlurFilter, "VLMaskedVariableBlur", InputImage, Mask, Radius)
VL_BUILTIN(medianFilter, "VLMedianFilter", InputImage)
VL_BUILTIN(morphologyGradientFilter, "VLMorphologyGradient", InputImage, Radius)
VL_BUILTIN(morphologyMaximumFilter, "VLMorphologyMaximum", InputImage, Radius)
VL_BUILTIN(morphologyMinimumFilter, "VLMorphologyMinimum", InputImage, Radius)
VL_BUILTIN(morphologyRectangleMaximumFilter, "VLMorphologyRectangleMaximum", InputImage, Width, Height)
VL_BUILTIN(morphologyRectangleMinimumFilter, "VLMorphologyRectangleMinimum", InputImage, Width, Height)
VL_BUILTIN(motionBlurFilter, "VLMotionBlur", InputImage, Radius, Angle)
VL_BUILTIN(noiseReductionFilter, "VLNoiseReduction", InputImage, NoiseLevel, Sharpness)
VL_BUILTIN(zoomBlurFilter, "VLZoomBlur", InputImage, Center, Amount)

// Reductions.
VL_BUILTIN(areaAlphaWeightedHistogramFilter, "VLAreaAlphaWeightedHistogram", InputImage, Extent, Scale, Count)
VL_BUILTIN(areaAverageFilter, "VLAreaAverage", InputImage, Extent)
VL_BUILTIN(areaBoundsRedFilter, "VLAreaBoundsRed", InputImage, Extent)
VL_BUILTIN(areaHistogramFilter, "VLAreaHistogram", InputImage, Extent, Scale, Count)
VL_BUILTIN(areaLogarithmicHistogramFilter, "VLAreaLogarithmicHistogram", InputImage, Extent, Scale, Count, MinimumStop,
           MaximumStop)
VL_BUILTIN(areaMaximumAlphaFilter, "VLAreaMaximumAlpha", InputImage, Extent)
VL_BUILTIN(areaMaximumFilter, "VLAreaMaximum", InputImage, Extent)
VL_BUILTIN(areaMinimumAlphaFilter, "VLAreaMinimumAlpha", InputImage, Extent)
VL_BUILTIN(areaMinimumFilter, "VLAreaMinimum", InputImage, Extent)
VL_BUILTIN(areaMinMaxFilter, "VLAreaMinMax", InputImage, Extent)
VL_BUILTIN(areaMinMaxRedFilter, "VLAreaMinMaxRed", InputImage, Extent)
VL_BUILTIN(columnAverageFilter, "VLColumnAverage", InputImage, Extent)
VL_BUILTIN(histogramDisplayFilter, "VLHistogramDisplayFilter", InputImage, Height, HighLimit, LowLimit)
VL_BUILTIN(KMeansFilter, "VLKMeans", InputImage, Extent, InputMeans, Count, Passes, Perceptual)
VL_BUILTIN(rowAverageFilter, "VLRowAverage", InputImage, Extent)
