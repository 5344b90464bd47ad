import type { View } from "react-native";

/** In a browser only `measureInWindow` takes transforms into account, such as the drawer's slide. */
export function frameInWindow(view: Pick<View, "measureInWindow">) {
  return new Promise((resolve) => {
    view.measureInWindow((x, y, width, height) => resolve({ x, y, width, height }));
  });
}
