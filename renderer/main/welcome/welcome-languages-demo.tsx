import { classNames } from "../../ui/class-names.ts";
import { TypedText } from "../demos/typed-text.tsx";
import { type DemoProps, useDemoPhase } from "../demos/use-demo-phase.ts";

const LANGUAGES = [
  { code: "US", label: "English", lang: "en", sentence: "Running five minutes late." },
  { code: "ES", label: "Español", lang: "es", sentence: "Llego cinco minutos tarde." },
  { code: "JP", label: "日本語", lang: "ja", sentence: "5分遅れます。" },
  { code: "SA", label: "العربية", lang: "ar", sentence: "سأتأخر خمس دقائق." },
  { code: "FR", label: "Français", lang: "fr", sentence: "J'ai cinq minutes de retard." },
] as const;

const TYPING_MS = 48;
const READING_MS = 1900;
const LAST_MS = 3000;
const DURATIONS_MS = LANGUAGES.map(({ sentence }, index) =>
  index === LANGUAGES.length - 1 ? LAST_MS : sentence.length * TYPING_MS + READING_MS,
);

export function WelcomeLanguagesDemo({ shouldLoop = false }: DemoProps) {
  const [phase] = useDemoPhase(DURATIONS_MS, shouldLoop);
  const spoken = LANGUAGES[phase];
  return (
    <div className="grid w-full max-w-sm gap-6">
      <ul className="-mx-3 flex flex-wrap justify-center gap-1.5">
        {LANGUAGES.map(({ code, label, lang }) => (
          <li
            key={code}
            className={classNames(
              "rounded-full border px-2.5 py-1 text-muted-foreground text-xs transition-colors duration-200",
              lang === spoken?.lang && "border-primary bg-card text-foreground",
            )}
          >
            {code} <span lang={lang}>{label}</span>
          </li>
        ))}
      </ul>
      {spoken && (
        <p
          lang={spoken.lang}
          dir="auto"
          className="rounded-lg bg-card px-4 py-3 text-base leading-relaxed"
        >
          <TypedText key={spoken.lang} intervalMs={TYPING_MS}>
            {spoken.sentence}
          </TypedText>
        </p>
      )}
    </div>
  );
}
