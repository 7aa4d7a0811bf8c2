/*
 * Shows one invitation at a time on the Dictation tab, either to go on with onboarding or to
 * personalize. Entering the tab chooses a banner, and a new request may change it while the window
 * is out of focus. The choice lives in local state, so a press on either button has to hide the
 * card itself as well as run its action.
 */
import { useEffect, useLayoutEffect, useState } from "react";
import { Button } from "../../ui/button.tsx";
import { useRequestHistoryPage } from "../history/history-queries.ts";
import { DescriptionText, RowTitle } from "../layout/texts.tsx";
import { setOnboardingStatus } from "../onboarding/onboarding-record.ts";
import {
  getFirstUnvisitedPersonalizationPage,
  snoozePersonalizationPrompt,
} from "../onboarding/personalization-prompt.ts";
import { focusActiveTab } from "../shell/tab-strip.tsx";
import { handleSelectSettingsSection, handleSelectTab } from "../state/main-view-navigation.ts";
import { mainViewStore } from "../state/main-view-store.ts";
import { useSignedInOnboardingStore } from "../state/signed-in-onboarding-store.ts";
import { chooseBannerAfterRequest, chooseBannerForVisit, type HomeBanner } from "./home-banner.ts";
import { RECENT_REQUEST_COUNT } from "./recent-request-count.ts";

interface BannerContent {
  title: string;
  line: string;
  /**
   * A label and what its button does. Hiding the card is left to the component, so an action need
   * not care for it.
   */
  decline: [label: string, action: () => void];
  accept: [label: string, action: () => void];
}

const BANNERS: Record<HomeBanner, BannerContent> = {
  "continue-onboarding": {
    title: "Continue learning Tovrin",
    line: "Finish the walkthrough whenever you like.",
    decline: ["Dismiss", () => setOnboardingStatus("dismissed")],
    accept: ["Continue onboarding", () => useSignedInOnboardingStore.getState().open()],
  },
  personalize: {
    title: "Make Tovrin sound more like you",
    line: "A few quick preferences can make replies and cleanup feel more natural.",
    decline: ["Not now", () => snoozePersonalizationPrompt()],
    accept: [
      "Personalize Tovrin",
      () => {
        // Looked up at the press and not when the table is built, so pages visited in the meantime
        // are taken into account.
        handleSelectSettingsSection(getFirstUnvisitedPersonalizationPage());
        handleSelectTab("settings");
      },
    ],
  },
};

function useHomeBanner() {
  const isHere = mainViewStore((view) => view.activeTab === "dictation");
  const newest = useRequestHistoryPage(RECENT_REQUEST_COUNT, 0).data?.items[0];
  const [banner, setBanner] = useState<HomeBanner | null>(null);

  // Before the picture: a banner that came after it would push everything down.
  useLayoutEffect(() => setBanner(isHere ? chooseBannerForVisit() : null), [isHere]);

  useEffect(() => {
    // Nothing to judge while the history is loading or empty, and no banner is set for a tab that
    // is not in front.
    if (!newest || !isHere) return;
    // Asked before the focus check because the call may also record that the prompt is due. Behind
    // that check, a first success seen in a focused window would go unrecorded, and the next visit
    // could not build on it.
    const next = chooseBannerAfterRequest(newest);
    // For the same reason it waits for the next visit while somebody works here.
    if (document.hasFocus()) return;
    // An invitation to continue onboarding stays. Anything else is replaced, even by null, which
    // takes a personalize banner away.
    setBanner((shown) => (shown === "continue-onboarding" ? shown : next));
  }, [newest, isHere]);

  return [banner, () => setBanner(null)] as const;
}

/** At most one invitation, and none that was turned down. */
export function HomeBannerCard() {
  const [banner, hide] = useHomeBanner();
  if (!banner) return null;
  const { title, line, decline, accept } = BANNERS[banner];
  const choose = (action: () => void) => {
    // The stored record does not feed back into the banner state, so without this the card would
    // stay up after the press.
    hide();
    action();
  };
  return (
    <aside className="flex flex-wrap items-center justify-between gap-x-6 gap-y-3 rounded-xl bg-muted px-5 py-4">
      <div>
        <RowTitle className="text-sm">{title}</RowTitle>
        <DescriptionText>{line}</DescriptionText>
      </div>
      <div className="flex gap-2">
        <Button
          variant="ghost"
          size="sm"
          onClick={() => {
            choose(decline[1]);
            // The pressed button vanishes with the card, and keyboard focus would be lost with it.
            // Accepting does not need this, as it leads elsewhere.
            focusActiveTab();
          }}
        >
          {decline[0]}
        </Button>
        <Button variant="outline" size="sm" onClick={() => choose(accept[1])}>
          {accept[0]}
        </Button>
      </div>
    </aside>
  );
}
