import { Sparkles } from "lucide-react";
import "../demos/demos.css";
import { AppMark, type MarkedApp } from "../demos/app-mark.tsx";
import { ChatBubble } from "../demos/chat-bubble.tsx";
import { type DemoProps, useDemoPhase } from "../demos/use-demo-phase.ts";

interface Exchange {
  app: MarkedApp;
  message: string;
  attachment?: string;
  thinkingMs: number;
  thinkingLabel?: string;
  reply: string;
  isPolished?: boolean;
}

const EXCHANGES: readonly Exchange[] = [
  {
    app: "WhatsApp",
    message: "Dinner at ours on Friday?",
    thinkingMs: 550,
    reply: "Sounds lovely, see you Friday! 😊",
  },
  {
    app: "Slack",
    message: "Could you review these mock-ups?",
    attachment: "dashboard_v3.fig",
    thinkingMs: 800,
    thinkingLabel: "Reading context…",
    reply: "The figures stand out well. I'd give the filters a little more room.",
  },
  {
    app: "Gmail",
    message: "Re: Quarterly budget review",
    thinkingMs: 850,
    thinkingLabel: "Matching tone…",
    reply:
      "Thank you for the detailed figures. I will go through them and send you my comments by Thursday.",
    isPolished: true,
  },
];

const MESSAGE_MS = 1800;
const REPLY_MS = 2600;
const LAST_REPLY_MS = 3000;
const STEPS = ["message", "thinking", "reply"] as const;
const DURATIONS_MS = EXCHANGES.flatMap(({ thinkingMs }, index) => [
  MESSAGE_MS,
  thinkingMs,
  index === EXCHANGES.length - 1 ? LAST_REPLY_MS : REPLY_MS,
]);

function Attachment({ name, isBeingRead }: { name: string; isBeingRead: boolean }) {
  return (
    <figure className="relative grid w-40 gap-1.5 overflow-hidden rounded-lg border bg-card p-2">
      <div aria-hidden className="grid grid-cols-3 gap-1 *:h-5 *:rounded-sm *:bg-secondary">
        <span className="col-span-2" />
        <span />
      </div>
      <figcaption className="truncate text-muted-foreground text-xs">{name}</figcaption>
      {isBeingRead && <span className="demo-sweep" />}
    </figure>
  );
}

function Thinking({ label }: { label: string | undefined }) {
  if (label) {
    return (
      <span className="flex items-center gap-2">
        <Sparkles className="size-4" />
        {label}
      </span>
    );
  }
  return (
    <span role="img" aria-label="Thinking" className="flex h-6 items-center gap-1">
      {[0, 120, 240].map((delayMs) => (
        <span
          key={delayMs}
          className="size-1.5 animate-pulse rounded-full bg-current"
          style={{ animationDelay: `${delayMs}ms` }}
        />
      ))}
    </span>
  );
}

const COMES_IN = "fade-in-0 slide-in-from-bottom-1 animate-in duration-200";

export function WelcomeCopilotDemo({ shouldLoop = false }: DemoProps) {
  const [phase] = useDemoPhase(DURATIONS_MS, shouldLoop);
  const step = STEPS[phase % STEPS.length];
  const exchange = EXCHANGES[Math.floor(phase / STEPS.length)];
  if (!exchange) return null;
  const { app, message, attachment, thinkingLabel, reply, isPolished } = exchange;
  return (
    <div key={app} className={`grid w-full max-w-sm gap-3 ${COMES_IN}`}>
      <header className="flex items-center gap-2 font-medium text-sm">
        <AppMark app={app} />
        {app}
        <span className="h-px flex-1 bg-border" />
      </header>
      <ChatBubble side="theirs">{message}</ChatBubble>
      {attachment && <Attachment name={attachment} isBeingRead={step === "thinking"} />}
      {/* The reply has its room from the start, so that nothing moves up when it comes. */}
      <div className="grid *:[grid-area:1/1]">
        {step === "thinking" && (
          <ChatBubble side="mine" className={`self-start ${COMES_IN}`}>
            <Thinking label={thinkingLabel} />
          </ChatBubble>
        )}
        <ChatBubble
          side="mine"
          className={`relative overflow-hidden ${step === "reply" ? COMES_IN : "invisible"}`}
        >
          {reply}
          {isPolished && step === "reply" && <span className="demo-sweep demo-sweep-once" />}
        </ChatBubble>
      </div>
    </div>
  );
}
