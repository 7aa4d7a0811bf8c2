import { deepFreeze } from "../settings/deep-freeze.ts";
import {
  LOCAL_CLEANUP_MODEL_ID,
  LOCAL_DICTATION_MODEL_IDS,
  LOCAL_MEETING_MODEL_ID,
} from "../settings/local-model-ids.ts";

export type LocalModelCatalogEntry = {
  id: string;
  label: string;
  sizeLabel: string;
  sizeBytes: number;
  description: string;
};

/** The models that people can choose from, as settings and onboarding show them. */
export const LOCAL_DICTATION_MODEL_CATALOG: readonly LocalModelCatalogEntry[] = deepFreeze([
  {
    id: LOCAL_DICTATION_MODEL_IDS.english,
    label: "Tovrin ASR English",
    sizeLabel: "2.5 GB",
    sizeBytes: 2_514_757_331,
    description: "Optimized for English and runs fully on your computer.",
  },
  {
    id: LOCAL_DICTATION_MODEL_IDS.multilingual,
    label: "Tovrin ASR Multilingual",
    sizeLabel: "2.6 GB",
    sizeBytes: 2_594_566_700,
    description: "Supports the selected transcription language on your computer.",
  },
  {
    id: LOCAL_DICTATION_MODEL_IDS.multilingualLite,
    label: "Tovrin ASR Multilingual Lite",
    sizeLabel: "682 MB",
    sizeBytes: 682_462_582,
    description: "Smaller and faster, with slightly lower transcription accuracy.",
  },
]);

export const LOCAL_CLEANUP_MODEL_CATALOG: LocalModelCatalogEntry = deepFreeze({
  id: LOCAL_CLEANUP_MODEL_ID,
  label: "Tovrin Cleanup",
  sizeLabel: "260 MB",
  sizeBytes: 260_024_960,
  description: "Polishes local dictation on your computer.",
});

export const LOCAL_MEETING_MODEL_CATALOG: LocalModelCatalogEntry = deepFreeze({
  id: LOCAL_MEETING_MODEL_ID,
  label: "Tovrin Local Meetings",
  sizeLabel: "Approximately 1.2 GB",
  sizeBytes: 1_158_563_764,
  description:
    "English meeting transcription with live speaker separation for up to four speakers.",
});
