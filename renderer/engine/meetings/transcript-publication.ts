import type { MeetingUtterance } from "../../../src/shared/history/history-records.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import { findTranscriptChange } from "../../../src/shared/meetings/transcript-change.ts";
import { getMeetingView, subscribeMeetingUiState } from "./meeting-view.ts";

/** The time of each single word is for the history. The first one tells whether it begins in mid-word. */
const withFirstWords = (utterances: readonly MeetingUtterance[]): MeetingUtterance[] =>
  utterances.map((utterance) => ({ ...utterance, words: utterance.words.slice(0, 1) }));

/** Most changes of the view, such as each tick of its clock, leave the transcript as it is. */
export function publishTranscriptChanges(): void {
  let { finalizedUtterances: sent, provisionalUtterances: guessed, gaps: told } = getMeetingView();
  subscribeMeetingUiState(() => {
    const { finalizedUtterances, provisionalUtterances, gaps } = getMeetingView();
    if (finalizedUtterances === sent && provisionalUtterances === guessed && gaps === told) return;
    const { keptCount, utterances } = findTranscriptChange(sent, finalizedUtterances);
    bridge().publishMeetingTranscript({
      keptCount,
      utterances: withFirstWords(utterances),
      provisionalUtterances: withFirstWords(provisionalUtterances),
      gaps,
    });
    sent = finalizedUtterances;
    guessed = provisionalUtterances;
    told = gaps;
  });
}
