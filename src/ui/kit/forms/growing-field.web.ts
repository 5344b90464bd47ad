import type { TextStyle } from "react-native";

const byContent = { display: "flex", fieldSizing: "content" } as const; // unknown to React Native

/** Lets a field of several lines grow with its text, as it does on a phone. */
export const growingField: TextStyle | undefined = byContent;
