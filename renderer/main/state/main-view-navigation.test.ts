import { beforeEach, expect, it } from "vitest";
import { signedOutAuthState } from "../../../src/shared/cloud/account.ts";
import { useHistorySignalsStore } from "./history-signals-store.ts";
import { handleSelectTab } from "./main-view-navigation.ts";
import { mainViewStore } from "./main-view-store.ts";

const view = mainViewStore.getState;
const signals = useHistorySignalsStore.getState;

beforeEach(() => mainViewStore.setState(mainViewStore.getInitialState(), true));

it("reads the shown list anew on each visit to History, unless that is locked", () => {
  const { nonce } = signals().historyMeetingsRefreshSignal;
  view().setActiveHistoryTab("meetings");
  handleSelectTab("history");
  expect(view().activeTab).toBe("history");
  expect(signals().historyMeetingsRefreshSignal.nonce).toBe(nonce);

  const authState = signedOutAuthState();
  authState.entitlements.historyAccess = true;
  view().syncAuthState(authState);
  handleSelectTab("history");
  expect(signals().historyMeetingsRefreshSignal).toEqual({
    nonce: nonce + 1,
    autoSelectLatest: true,
  });
});

it("asks for a settings page once, and lets only that request be cleared", () => {
  view().requestSettingsNavigation("no-such-page", "external");
  expect(view().settingsNavigationRequest).toEqual({
    requestId: 1,
    section: "account",
    source: "external",
  });
  view().requestSettingsNavigation();
  view().clearSettingsNavigationRequest(1);
  expect(view().settingsNavigationRequest).toEqual({ requestId: 2 });
  view().clearSettingsNavigationRequest(2);
  expect(view().settingsNavigationRequest).toBeNull();
});
