// The records that layers work on: feature maps, weights, and one record of parameters for each kind of
// layer. They are plain C: kernels are exported and take them as arguments.
//
// A layer's maps are copied into its record before every run, so a kernel sees all it needs in its arguments.
#pragma once

#include <cstdint>

/// `iImgChnl` planes, `iImgPitch` floats apart, of `iImgHgt` rows that lie `iImgWth` floats apart. The pitch
/// is rounded up to 4 floats and the data aligned to 16 bytes. A vector has one plane and one row.
struct QCNNIMG {
    int32_t iImgDim;  ///< 1 vector, 3 image
    uint32_t iImgID;  ///< explained in qcnn/net.h
    int32_t iImgChnl;
    int32_t iImgHgt;
    int32_t iImgWth;
    int32_t iImgPitch;
    float* pfImgData;
};

struct QCNNVECT {
    int32_t iVectLenth;
    float* pfVectData;
};

/// Rows without gaps.
struct QCNNMAT {
    int32_t iMatHgt;
    int32_t iMatWth;
    float* pfMatData;
};

struct QCNNTENS {
    int32_t iTensLen;
    QCNNIMG* pstTensData;
};

struct QCNNPAD {
    int32_t iPadTop;
    int32_t iPadBottom;
    int32_t iPadLeft;
    int32_t iPadRight;
    int32_t enPadType;  ///< 0 fPadValue, 1 the nearest pixel
    int32_t enPadTerm;  ///< 1: the border is added
    float fPadValue;
};

/// What is done to the samples of an input.
struct QCNNMEANNORM {
    int32_t enMeanNormShape;  ///< values: 0 one per channel, 1 one per pixel, 2 one per sample
    int32_t iHasMean;         ///< on when 1
    int32_t iHasNorm;         ///< on when 1
    float* pfMean;            ///< taken away first
    float* pfNorm;            ///< a factor
};

/// y = stBnA + stBnB x
struct QCNNBNPARAM {
    QCNNIMG stInpImg;
    QCNNVECT stBnA;
    QCNNVECT stBnB;
    QCNNIMG stOutImg;
    int32_t enFramework;
};

struct QCNNCONVPARAM {
    int32_t iKnlHgt;
    int32_t iKnlWth;
    int32_t iStrideHgt;
    int32_t iStrideWth;
    int32_t iDilationHgt;
    int32_t iDilationWth;
    int32_t iBiasTerm;  ///< 1: a bias is added
    int32_t iConvType;  ///< 1: the kernel covers the whole input
    int32_t iGroup;
    float* pfColBuf;  ///< work space; null: the kernel makes its own
    QCNNPAD stPad;
    QCNNIMG stInpImg;
    QCNNMAT stKnlMat;
    QCNNVECT stBias;
    QCNNIMG stOutImg;
};

struct QCNNDROPOUTPARAM {
    float fDropRatio;
    QCNNIMG stInpImg;
    QCNNIMG stOutImg;
};

struct QCNNELTWISEPARAM {
    uint32_t enEltOp;  ///< 0 product, 1 sum, 2 maximum, 3 times a coefficient, 4 plus one for each channel
    QCNNTENS stInpTens;
    QCNNVECT stCoeff;
    QCNNTENS stOutTens;
};

struct QCNNFCPARAM {
    int32_t iBiasTerm;
    QCNNIMG stInpImg;
    QCNNMAT stWeightMat;
    QCNNVECT stBias;
    QCNNIMG stOutImg;
};

struct QCNNLRNPARAM {
    int32_t iLocalSize;
    float fAlpha;
    float fBeta;
    int32_t enNormRegion;
    QCNNIMG stInpImg;
    QCNNIMG stOutImg;
};

struct QCNNPOOLPARAM {
    int32_t iStrideWth;
    int32_t iStrideHgt;
    int32_t iKernelWth;
    int32_t iKernelHgt;
    int32_t iGlobalPool;
    QCNNPAD stPoolPad;
    int32_t enPoolMethod;  ///< 0 maximum, 1 average
    int32_t enFramework;
    QCNNIMG stInpImg;
    QCNNIMG stOutImg;
};

struct QCNNRELUPARAM {
    QCNNVECT stSlope;
    QCNNIMG stInpImg;
    QCNNIMG stOutImg;
    int32_t enReluType;  ///< 0 plain, 1 and 2 slopes below zero, others clip to 0..6
    int32_t enFramework;
};

struct QCNNSOFTMAXPARAM {
    QCNNIMG stInpImg;
    QCNNIMG stOutImg;
    uint32_t enSoftMaxAxis;
};

struct QCNNDECONVPARAM {
    int32_t iKnlHgt;
    int32_t iKnlWth;
    int32_t iStrideHgt;
    int32_t iStrideWth;
    int32_t iDilationHgt;
    int32_t iDilationWth;
    int32_t iBiasTerm;
    int32_t iGroup;
    int32_t enFramework;
    QCNNPAD stPad;
    QCNNIMG stInpImg;
    QCNNMAT stKnlMat;
    QCNNVECT stBias;
    QCNNIMG stOutImg;
};

struct QCNNINPIMGPARAM {
    int32_t enPixelFmt;     ///< QCNN_PIXEL_
    int32_t enExtPixelFmt;  ///< QCNN_SAMPLE_
    int32_t iExtChnl;
    int32_t iExtWth;
    int32_t iExtHgt;
    const void* pvdExtData;
    QCNNMEANNORM stMeanNorm;
    QCNNIMG stOutImg;
};

struct QCNNCONCATPARAM {
    int32_t iAxis;  ///< (dimensions << 8) + axis; 0x300: the channels of images
    QCNNTENS stInpTens;
    QCNNIMG stOutImg;
};

struct QCNNSCALEPARAM {
    int32_t iBiasTerm;
    QCNNVECT stScale;
    QCNNVECT stBias;
    QCNNIMG stInpImg;
    QCNNIMG stOutImg;
};

/// Batch normalisation and scale at once. No layer of a prototype leads to it.
struct QCNNBNSCALEPARAM {
    QCNNIMG stInpImg;
    QCNNIMG stOutImg;
    QCNNVECT stBias;
    QCNNVECT stScale;
    QCNNVECT stOffset;
    QCNNVECT stMult;
    int32_t iBiasTerm;
};

struct QCNNROIPOOLHEAD {
    uint32_t iPooledSize;  ///< 0 maximum, others average
    float fSpatialScale;
};
struct QCNNROIPOOLPARAM {
    QCNNROIPOOLHEAD stHead;
    QCNNIMG stInpImg0;  ///< features
    QCNNIMG stInpImg1;  ///< regions
    QCNNIMG stOutImg;
};

struct QCNNSIGMOIDPARAM {
    QCNNIMG stInpImg;
    QCNNIMG stOutImg;
    int32_t enFramework;
};

struct QCNNUPSAMPLEPARAM {
    QCNNIMG stInpImg;
    int32_t iStrideHgt;
    int32_t iStrideWth;
    QCNNVECT stUpWeight;
    QCNNIMG stOutImg;
};

struct QCNNSLICEPARAM {
    int32_t iDims;
    int32_t iAxis;  ///< as in QCNNCONCATPARAM
    QCNNTENS stOutTens;
    QCNNIMG stInpImg;
};

struct QCNNNORMALIZEPARAM {
    int32_t iNormParam0;  ///< not 0: the norm spans the pixels
    int32_t iNormParam1;  ///< not 0: the norm spans the channels
    float fEps;
    int32_t iIsChannelShared;  ///< not 0: one factor for all channels
    QCNNVECT stScaleData;
    QCNNIMG stInpImg;
    QCNNIMG stOutImg;
};

struct QCNNFLATTENPARAM {
    QCNNIMG stInpImg;
    int32_t iAxis;
    int32_t iEndAxis;
    QCNNIMG stOutImg;
};

struct QCNNDETECTIONOUTPUTPARAM {
    int32_t iNumClasses;
    int32_t iNmsTopK;
    int32_t iKeepTopK;
    int32_t iBackgroundLabelId;
    float fNmsThreshold;
    float fConfidenceThreshold;
    QCNNMAT astInpMat[3];  ///< places, confidences, priors
    QCNNMAT stOutMat;
};

struct QCNNRESHAPEPARAM {
    QCNNIMG stInpImg;
    QCNNIMG stOutImg;
};

/// Image sizes and steps of -123 are those of the second input.
struct QCNNPRIORBOXPARAM {
    float fVariance[4];
    int32_t iFlip;
    int32_t iClip;
    int32_t iPriorImgWth;
    int32_t iPriorImgHgt;
    float fStepWth;
    float fStepHgt;
    float fOffset;
    QCNNIMG stInpImg0;  ///< features
    QCNNIMG stInpImg1;  ///< the network's input
    QCNNVECT stMinSizesVec;
    QCNNVECT stMaxSizesVec;
    QCNNVECT stAspectRatiosVec;
    QCNNIMG stOutImg;
};

struct QCNNSHUFFLECHANNELPARAM {
    QCNNIMG stInpImg;
    int32_t iGroup;
    QCNNIMG stOutImg;
};

struct QCNNUNPOOLINGPARAM {
    QCNNIMG stInpImg0;          ///< the pooled values
    QCNNIMG stInpImg1;          ///< the map that was pooled
    QCNNPOOLPARAM stPoolParam;  ///< the pooling to undo; only what stands before its maps counts
    int32_t iScaleHgt;
    int32_t iScaleWth;
    QCNNIMG stOutImg;
};

struct QCNNPERMUTEPARAM {
    int32_t iOrder;
    QCNNIMG stInpImg;
    QCNNIMG stOutImg;
};

struct QCNNRESIZEBILINEARPARAM {
    QCNNIMG stInpImg;
    uint32_t iResizeMode;  ///< 1: corners fall on corners
    QCNNIMG stOutImg;
};

struct QCNNPROPOSALPARAM {
    int32_t iFeatStride;
    int32_t iBaseSize;
    int32_t iPreNmsTopN;
    int32_t iPostNmsTopN;
    int32_t iMinSize;
    float fProposalParam;  ///< the overlap from which the weaker box goes
    int32_t iRatioNum;
    float* pfRatios;
    int32_t iScaleNum;
    float* pfScales;
    QCNNIMG stInpImg0;  ///< scores
    QCNNIMG stInpImg1;  ///< deltas
    QCNNIMG stInpImg2;  ///< about the image
    QCNNIMG stOutImg;
};
