/*
 * Draws the feedback dialog for whichever request the store holds as active, and nothing while
 * there is none. The text lives in the store under the request's id, so cancelling and opening the
 * same request again brings the draft back. Saving, cancelling and dismissing each end with the
 * active item set to null, and that is what takes the dialog away.
 */
import { toast } from "sonner";
import { Button } from "../../ui/button.tsx";
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from "../../ui/dialog.tsx";
import { Field } from "../../ui/field.tsx";
import { Textarea } from "../../ui/textarea.tsx";
import { formatContextualDateTime } from "./date-labels.ts";
import { useRequestFeedbackStore } from "./request-feedback-store.ts";

const NOTICE_MS = 3000;

/** Where the user notes what a text should have been. */
export default function RequestFeedbackModal() {
  const { activeItem, draftById, close, setDraft, submitActive } = useRequestFeedbackStore();
  if (!activeItem) return null;
  const { id, startedAt } = activeItem;
  const save = () => {
    // Files the draft and clears the active item in one step, so no `close` is needed. An empty
    // draft is accepted as well and gets the same toast.
    submitActive();
    toast.info("Feedback noted — This feedback is only kept for the current app session.", {
      duration: NOTICE_MS,
    });
  };
  return (
    <Dialog open onOpenChange={(isOpen) => !isOpen && close()}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>Feedback</DialogTitle>
          <DialogDescription>
            {`Request #${id} - ${formatContextualDateTime(startedAt)}`}
          </DialogDescription>
        </DialogHeader>
        <Field label="What did you change it to?" htmlFor="request-feedback">
          <Textarea
            id="request-feedback"
            rows={5}
            placeholder="Paste the corrected version or describe what you changed."
            value={draftById[id] ?? ""}
            onChange={(event) => setDraft(id, event.target.value)}
          />
        </Field>
        <DialogFooter>
          <Button variant="outline" onClick={close}>
            Cancel
          </Button>
          <Button onClick={save}>Save feedback</Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
