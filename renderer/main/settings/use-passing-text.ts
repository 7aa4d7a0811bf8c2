import { useEffect, useState } from "react";

/** Long enough to be read, and longer than anybody's double click. */
const SHOWN_MS = 1500;

/** What is told for a moment in place of a control that has done its work. */
export function usePassingText() {
  const [text, setText] = useState("");
  useEffect(() => {
    if (!text) return;
    const timer = setTimeout(() => setText(""), SHOWN_MS);
    return () => clearTimeout(timer);
  }, [text]);
  return [text, setText] as const;
}
