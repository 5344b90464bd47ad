import type { TextStyle } from "react-native";

const byContent = { display: "flex", fieldSizing: "content" } as const; // unknown to React Native

/** Makes a multi-line field grow with its text, as on the phone. */
export const growingField: TextStyle | undefined = byContent;
