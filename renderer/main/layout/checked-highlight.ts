/** Marks a row whose radio item, checkbox or switch is on. */
export const CHECKED_HIGHLIGHT =
  "has-data-[state=checked]:bg-primary/5 has-data-[state=checked]:inset-ring has-data-[state=checked]:inset-ring-primary/30";
