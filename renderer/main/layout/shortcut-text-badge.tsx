/** A shortcut within a line of text, with room around its plus signs. */
export function ShortcutTextBadge({ children }: { children: string }) {
  const keys = children
    .split("+")
    .map((key) => key.trim())
    .filter(Boolean);
  return (
    <kbd className="rounded-md border px-2 py-0.5 font-medium font-mono text-foreground text-xs">
      {keys.join(" + ") || children}
    </kbd>
  );
}
