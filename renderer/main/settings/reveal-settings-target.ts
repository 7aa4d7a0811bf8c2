const HIGHLIGHT_MS = 1400;

/** Brings a card into view, marks it for a moment, and gives the focus to what is to be done there. */
export function revealSettingsTarget(cardId = "", actionId = ""): void {
  const card = document.getElementById(cardId);
  const action = document.getElementById(actionId);
  (card ?? action)?.scrollIntoView({ behavior: "smooth", block: "center" });
  action?.focus({ preventScroll: true });
  if (!card) return;
  card.dataset.highlight = "true";
  setTimeout(() => delete card.dataset.highlight, HIGHLIGHT_MS);
}
