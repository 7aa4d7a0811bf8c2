import { Toaster as Host } from "sonner";

/** A toast that took the keyboard would take it back from the field that is clicked next. */
const leaveKeyboard = (toasts: HTMLElement | null) =>
  toasts?.addEventListener("mousedown", (event) => event.preventDefault());

/** Where a page's toasts appear. Errors stay until they are dismissed. */
export default function Toaster() {
  return (
    <Host
      ref={leaveKeyboard}
      // What stays must hide neither a page's title, nor menus at the right, nor the bar that saves.
      position="bottom-center"
      closeButton
      offset={84}
      className="[--width:420px]! font-sans!"
      toastOptions={{
        unstyled: true,
        classNames: {
          toast:
            "group/toast relative flex w-full items-start gap-3 rounded-lg border bg-popover p-4 pr-11 text-popover-foreground text-sm shadow-lg",
          title: "font-medium",
          description: "mt-1 text-muted-foreground",
          icon: "mt-0.5 [&_svg]:size-4 group-data-[type=error]/toast:text-destructive group-data-[type=success]/toast:text-primary",
          actionButton:
            "ml-auto shrink-0 self-center rounded-md border px-3 py-1.5 font-medium text-xs hover:bg-accent",
          closeButton:
            "absolute top-3 right-3 grid size-6 place-content-center rounded-md text-muted-foreground hover:bg-accent hover:text-accent-foreground",
        },
      }}
    />
  );
}
