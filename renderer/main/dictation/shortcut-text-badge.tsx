import { Badge } from "../../ui/badge.tsx";

/** A shortcut within a line of text, with room around its plus signs. */
export function ShortcutTextBadge({ children }: { children: string }) {
  const keys = children
    .split("+")
    .map((key) => key.trim())
    .filter(Boolean);
  return (
    <Badge variant="outline" className="rounded-md font-mono">
      {keys.join(" + ") || children}
    </Badge>
  );
}
