import {
  LOCAL_CLEANUP_MODEL_ID,
  LOCAL_DICTATION_MODEL_IDS,
  LOCAL_MEETING_MODEL_ID,
  type LocalDictationModelId,
} from "../../shared/settings/local-model-ids.ts";

export type LocalModelId =
  LocalDictationModelId | typeof LOCAL_MEETING_MODEL_ID | typeof LOCAL_CLEANUP_MODEL_ID;

type LocalModelFiles = {
  /** Where the download service keeps models of this kind. */
  servedFrom: string;
  version: string;
  /** In the order of download. */
  files: readonly (readonly [relativePath: string, sizeBytes: number])[];
};

/** The lite model has no releases of its own: its version is the revision that it was built from. */
const NEMOTRON_INT8_REVISION = "264a707b1b8404146be21187257ebe6a4a1385ae";

export const MEETING_DIARISATION_FILE = "sortformer/diar_streaming_sortformer_4spk-v2.1.onnx";
export const CLEANUP_MODEL_FILE = "tovrin-cleanup.gguf";

/** The addresses and digests that belong to these files are a setting of the build. */
export const LOCAL_MODEL_FILES: Readonly<Record<LocalModelId, LocalModelFiles>> = {
  [LOCAL_DICTATION_MODEL_IDS.english]: {
    servedFrom: "local-transcription",
    version: "main",
    files: [
      ["encoder.onnx", 42_159_995],
      ["encoder.onnx.data", 2_436_567_040],
      ["decoder_joint.onnx", 35_779_240],
      ["tokenizer.model", 251_056],
    ],
  },
  [LOCAL_DICTATION_MODEL_IDS.multilingual]: {
    servedFrom: "local-transcription",
    version: "main",
    files: [
      ["encoder.onnx", 42_164_972],
      ["encoder.onnx.data", 2_454_405_120],
      ["decoder_joint.onnx", 97_590_054],
      ["tokenizer.model", 406_554],
    ],
  },
  [LOCAL_DICTATION_MODEL_IDS.multilingualLite]: {
    servedFrom: "local-transcription",
    version: NEMOTRON_INT8_REVISION,
    files: [
      ["encoder.onnx", 657_572_066],
      ["decoder_joint.onnx", 24_483_962],
      ["tokenizer.model", 406_554],
    ],
  },
  [LOCAL_MEETING_MODEL_ID]: {
    servedFrom: "local-meetings",
    version: "v1",
    files: [
      ["multitalker/encoder.int8.onnx", 657_077_370],
      ["multitalker/decoder_joint.int8.onnx", 8_992_335],
      ["multitalker/tokenizer.model", 251_056],
      [MEETING_DIARISATION_FILE, 492_243_003],
    ],
  },
  [LOCAL_CLEANUP_MODEL_ID]: {
    servedFrom: "offline-cleanup",
    version: "v2",
    files: [
      [CLEANUP_MODEL_FILE, 260_024_960],
      // They travel with the model.
      ["NOTICE", 253],
      ["GEMMA_TERMS_OF_USE", 8804],
    ],
  },
};

/** Below the address of the download service. */
export const servedPath = (modelId: LocalModelId, relativePath: string): string => {
  const { servedFrom, version } = LOCAL_MODEL_FILES[modelId];
  return [servedFrom, modelId, version, relativePath].join("/");
};
