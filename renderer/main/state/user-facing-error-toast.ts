import { toast } from "sonner";
import {
  getUserFacingError,
  type UserFacingError,
} from "../../../src/shared/errors/user-facing-error.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";

/** Tells a failure over whatever is shown, and stays until it is dismissed. */
export function showUserFacingErrorToast(
  error: unknown,
  operation: string,
  requestId = "",
  reword: (failure: UserFacingError) => Partial<UserFacingError> = () => ({}),
): UserFacingError {
  const known = getUserFacingError(error, { operation, requestId });
  const failure = { ...known, ...reword(known) };
  toast.error(failure.title, {
    // Another try that fails takes the place of the first, and what makes it good can dismiss it.
    id: operation + requestId,
    description: failure.message,
    duration: Number.POSITIVE_INFINITY,
    action: {
      label: "Copy details",
      onClick: () =>
        bridge()
          .writeClipboard(failure.diagnosticText)
          .catch(() => {}),
    },
  });
  return failure;
}
