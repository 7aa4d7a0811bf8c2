import gmail from "./marks/gmail.svg";
import slack from "./marks/slack.svg";
import whatsApp from "./marks/whatsapp.svg";

const MARKS = { WhatsApp: whatsApp, Slack: slack, Gmail: gmail };

export type MarkedApp = keyof typeof MARKS;

/** The tile by which people know another application. */
export function AppMark({ app }: { app: MarkedApp }) {
  return (
    <span
      aria-hidden
      className="grid size-7 shrink-0 place-items-center rounded-md border bg-white"
    >
      <img src={MARKS[app]} alt="" className="size-4.5 object-contain" />
    </span>
  );
}
