import { useEffect, useState } from "react";

/** Long enough to be read, and longer than anybody's double click. */
const SHOWN_MS = 1500;

/** What is told for a moment in place of a control that has done its work. */
export function usePassingText() {
  // In a record of its own, so that a text told twice has its whole time again.
  const [shown, setShown] = useState({ text: "" });
  useEffect(() => {
    if (!shown.text) return;
    const timer = setTimeout(() => setShown({ text: "" }), SHOWN_MS);
    return () => clearTimeout(timer);
  }, [shown]);
  return [shown.text, (text: string) => setShown({ text })] as const;
}
