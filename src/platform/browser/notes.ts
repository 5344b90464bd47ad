import type { InstantNotes } from "@/platform/platform";

/**
 * Local storage takes a text within the call, where the database undoes all that a closing page has
 * not seen to its end. It holds about five million characters in all.
 */
export const browserNotes: InstantNotes = {
  read: (name) => localStorage.getItem(keyOf(name)),
  write: (name, text) => localStorage.setItem(keyOf(name), text),
  delete: (name) => localStorage.removeItem(keyOf(name)),
};

function keyOf(name: string): string {
  return `quillmere.${name}`;
}
