/*
 * Lets the user pick a tone for each app and shows how one spoken sentence would come out in it.
 * Two pieces of state drive it: the selected app and a record of the tone for each app. The reply
 * is looked up from these on each render among fixed texts. Choices stay in this component and are
 * gone when it unmounts.
 */
import { useState } from "react";
import { classNames } from "../../../ui/class-names.ts";
import { FOCUS_RING } from "../../../ui/focus-ring.ts";
import { AppMark } from "../../demos/app-mark.tsx";
import { HintText } from "../../layout/texts.tsx";

/**
 * These names are both the button labels and the keys of each replies object, so a new tone needs
 * a reply in each app for the lookup to type-check.
 */
const TONES = ["Casual", "Professional", "Concise"] as const;
type Tone = (typeof TONES)[number];

const SAMPLE = "hey can you let them know thursday afternoon works";

/**
 * name identifies the app in the state and on screen, while mark picks its logo; the two differ
 * for Email. tone is the one the app starts with. The const assertion keeps the literal types that
 * AppName and the reply lookup are built on.
 */
const APPS = [
  {
    name: "WhatsApp",
    mark: "WhatsApp",
    tone: "Casual",
    replies: {
      Casual: "hey! thursday works — what time?",
      Professional: "Thursday works for me. What time were you thinking?",
      Concise: "Thursday works. Time?",
    },
  },
  {
    name: "Email",
    mark: "Gmail",
    tone: "Professional",
    replies: {
      Casual: "Hey! Thursday afternoon works great — what time were you thinking?",
      Professional:
        "Thank you for reaching out. Thursday afternoon suits me well. Could you please confirm the time?",
      Concise: "Thursday afternoon works. Please confirm the time.",
    },
  },
  {
    name: "Slack",
    mark: "Slack",
    tone: "Concise",
    replies: {
      Casual: "thursday works! what time?",
      Professional: "Thursday works for me. What time were you thinking?",
      Concise: "Thursday. Time?",
    },
  },
] as const;
type AppName = (typeof APPS)[number]["name"];

export function OnboardingToneDemo() {
  const [selected, select] = useState<AppName>("Email");
  // Starts as WhatsApp: Casual, Email: Professional, Slack: Concise. Object.fromEntries knows its
  // keys only as strings, hence the cast.
  const [tones, setTones] = useState(
    () => Object.fromEntries(APPS.map(({ name, tone }) => [name, tone])) as Record<AppName, Tone>,
  );
  const tone = tones[selected];
  // Email with Concise gives "Thursday afternoon works. Please confirm the time." The optional
  // chaining satisfies the type of find; selected can only hold a name from APPS.
  const reply = APPS.find(({ name }) => name === selected)?.replies[tone];
  return (
    <div className="grid gap-4 text-sm">
      <ul className="-mx-2 grid gap-1">
        {APPS.map(({ name, mark }) => (
          <li
            key={name}
            className={classNames(
              "relative flex items-center gap-1 rounded-lg p-2 transition-colors",
              name === selected && "bg-muted",
            )}
          >
            <button
              type="button"
              aria-pressed={name === selected}
              // Works wherever the row is clicked.
              className={classNames(
                "mr-auto flex items-center gap-2 rounded-md after:absolute after:inset-0",
                FOCUS_RING,
              )}
              onClick={() => select(name)}
            >
              <AppMark app={mark} />
              {name}
            </button>
            {TONES.map((choice) => (
              <button
                key={choice}
                type="button"
                aria-pressed={choice === tones[name]}
                className={classNames(
                  "relative z-10 rounded-full border border-transparent px-2 py-1 text-muted-foreground text-xs transition-colors hover:text-foreground aria-pressed:border-primary aria-pressed:bg-card aria-pressed:text-foreground",
                  FOCUS_RING,
                )}
                onClick={() => {
                  // Choosing a tone also selects its app, so the text below shows the effect at
                  // once. The app's button stretches over the whole row, and these buttons need
                  // their higher z-index to receive clicks at all.
                  setTones({ ...tones, [name]: choice });
                  select(name);
                }}
              >
                {choice}
              </button>
            ))}
          </li>
        ))}
      </ul>
      <div className="grid gap-1">
        <HintText>
          {selected} — {tone.toLowerCase()}
        </HintText>
        <p className="text-muted-foreground italic">"{SAMPLE}"</p>
        <p className="min-h-15">{reply}</p>
      </div>
    </div>
  );
}
