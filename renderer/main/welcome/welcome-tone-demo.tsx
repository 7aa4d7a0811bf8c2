import { classNames } from "../../ui/class-names.ts";
import { AppMark, type MarkedApp } from "../demos/app-mark.tsx";
import { type DemoProps, useDemoPhase } from "../demos/use-demo-phase.ts";
import { HintText } from "../layout/texts.tsx";

const ROWS: readonly { app: MarkedApp; tone: string; sample: string }[] = [
  { app: "WhatsApp", tone: "Casual & friendly", sample: "on my way, save me a seat 😄" },
  {
    app: "Gmail",
    tone: "Professional & polished",
    sample: "Thank you for your time today. I will send you the summary tomorrow.",
  },
  { app: "Slack", tone: "Concise & direct", sample: "Deployed. All checks green." },
];
const DURATIONS_MS = [2600, 2600, 3000];

export function WelcomeToneDemo({ shouldLoop = false }: DemoProps) {
  const [activeRow] = useDemoPhase(DURATIONS_MS, shouldLoop);
  return (
    <ul className="grid w-full max-w-sm gap-2">
      {ROWS.map(({ app, tone, sample }, index) => {
        const isActive = index === activeRow;
        return (
          <li
            key={app}
            className={classNames(
              "rounded-lg px-3 py-2 text-muted-foreground transition-colors duration-200",
              isActive && "bg-card text-foreground",
            )}
          >
            <div className="flex items-center gap-2 text-sm">
              <AppMark app={app} />
              <span className="font-medium">{app}</span>
              <HintText className="ml-auto">{tone}</HintText>
            </div>
            <div
              className={classNames(
                "grid grid-rows-[0fr] transition-[grid-template-rows] duration-200",
                isActive && "grid-rows-[1fr]",
              )}
            >
              <p className="overflow-hidden text-sm leading-relaxed">
                <span className={classNames("mt-2 block min-h-12", !isActive && "invisible")}>
                  “{sample}”
                </span>
              </p>
            </div>
          </li>
        );
      })}
    </ul>
  );
}
