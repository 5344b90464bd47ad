import type { InstantNotes } from "@/platform/platform";

/**
 * Local storage writes synchronously, while IndexedDB rolls back what is unfinished when the page
 * closes. It holds about five million characters in all.
 */
export const browserNotes: InstantNotes = {
  read: (name) => localStorage.getItem(keyOf(name)),
  write: (name, text) => localStorage.setItem(keyOf(name), text),
  delete: (name) => localStorage.removeItem(keyOf(name)),
};

function keyOf(name: string): string {
  return `quillmere.${name}`;
}
