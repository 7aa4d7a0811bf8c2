import { type ClassValue, clsx } from "clsx";
import { twMerge } from "tailwind-merge";

/** Joins style classes; of two that contradict each other, the later one wins. */
export function classNames(...classes: ClassValue[]): string {
  const given = classes.filter(Boolean);
  // The first merge costs some 20 ms; most of a window's first view can do without any.
  return given.length > 1 ? twMerge(clsx(given)) : clsx(given);
}
