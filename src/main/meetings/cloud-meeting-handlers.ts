import type { WebContents } from "electron";
import { errorMessage } from "../../shared/errors/error-message.ts";
import type { OperationFailure, OperationResult } from "../../shared/ipc/operation-result.ts";
import type { CloudMeetingStartRequest } from "../../shared/meetings/cloud-meeting.ts";
import {
  denyFeature,
  hasEntitlement,
  refreshCloudAuth,
  resolveCloudAuthHeaders,
} from "../account/cloud-auth.ts";
import type { IpcHandlerContext } from "../app/handler-context.ts";
import type { IpcRegistry } from "../ipc/registry.ts";
import { whenPageLeaves } from "../surfaces/page-departure.ts";
import { inferMeetingSpeakerNames } from "./meeting-service.ts";
import { MEETING_PATIENCE, SonioxMeetingSession } from "./soniox-meeting-session.ts";

const MAX_NAMED_TRANSCRIPT_LENGTH = 8000;
const NOT_ACTIVE: OperationFailure = { success: false, error: "Cloud meeting is not active." };

export function register(
  ctx: IpcHandlerContext,
  registry: IpcRegistry,
  patience = MEETING_PATIENCE,
): void {
  /** Held from before the admission, so that a second start is refused meanwhile. */
  let active: { session: SonioxMeetingSession; stopWatching: () => void } | null = null;

  function release(session: SonioxMeetingSession): void {
    if (active?.session !== session) return;
    active.stopWatching();
    active = null;
  }

  function refusalOfStart(): OperationFailure | null {
    if (!hasEntitlement(ctx, "meetingAccess")) {
      return denyFeature("Sign in to use meeting features.");
    }
    if (!hasEntitlement(ctx, "meetingCloudAccess")) {
      return denyFeature("Your plan does not include cloud meetings.");
    }
    if (ctx.getConfig().routing.meeting.mode === "local") {
      return denyFeature("Local meetings use Tovrin Local Meetings.");
    }
    return active ? denyFeature("A cloud meeting is already active.") : null;
  }

  async function start(page: WebContents, request: CloudMeetingStartRequest) {
    const refusal = refusalOfStart();
    if (refusal) return refusal;
    const session = new SonioxMeetingSession({
      runtimePolicy: ctx.getRuntimePolicy(),
      cloudAuthHeaders: resolveCloudAuthHeaders(ctx, "meetingCloudAccess"),
      refreshAuth: async () => {
        const refreshed = await refreshCloudAuth(ctx);
        const isAuthenticated = refreshed?.isAuthenticated === true;
        return { isAuthenticated, headers: resolveCloudAuthHeaders(ctx, "meetingCloudAccess") };
      },
      emit: (event) => registry.send(page, "cloud-meeting-realtime-event", event),
      patience,
    });
    // Nobody else would end the meeting of a page that is gone, and every later start would be refused.
    const stopWatching = whenPageLeaves(page, () => {
      release(session);
      session.cancel().catch(() => {});
    });
    active = { session, stopWatching };
    try {
      return { success: true, ...(await session.start(request)) } as const;
    } catch (error) {
      release(session);
      return denyFeature(errorMessage(error));
    }
  }

  registry.handle("cloud-meeting-realtime-start", ({ sender }, request) => start(sender, request));

  registry.handle("cloud-meeting-realtime-audio", (_sender, audio): OperationResult => {
    if (!active) return NOT_ACTIVE;
    active.session.sendAudio(audio);
    return { success: true };
  });

  registry.handle("cloud-meeting-realtime-stop", async () => {
    if (!active) return NOT_ACTIVE;
    const { session } = active;
    try {
      return { success: true, ...(await session.stop()) } as const;
    } catch (error) {
      return denyFeature(errorMessage(error));
    } finally {
      release(session);
    }
  });

  registry.handle("cloud-meeting-realtime-cancel", async (): Promise<OperationResult> => {
    if (!active) return { success: true };
    const { session } = active;
    release(session);
    try {
      await session.cancel();
      return { success: true };
    } catch (error) {
      return denyFeature(errorMessage(error));
    }
  });

  registry.handle("infer-speaker-names", async (_sender, { transcriptText, requestId }) => {
    const refuse = (error: string) => ({ success: false, speakerNames: {}, error }) as const;
    if (!hasEntitlement(ctx, "meetingAccess")) return refuse("Sign in to use meeting features.");
    if (typeof transcriptText !== "string" || transcriptText.trim() === "") {
      return { success: true, speakerNames: {} } as const;
    }
    try {
      const speakerNames = await inferMeetingSpeakerNames(
        ctx.getRuntimePolicy().cloud.baseUrl,
        resolveCloudAuthHeaders(ctx, "meetingCloudAccess"),
        {
          transcriptText: transcriptText.slice(0, MAX_NAMED_TRANSCRIPT_LENGTH),
          ...(requestId && { requestId }),
        },
      );
      return { success: true, speakerNames } as const;
    } catch (error) {
      return refuse(errorMessage(error));
    }
  });
}
