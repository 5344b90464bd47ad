import type { TextStyle } from "react-native";

/** On the phone a multi-line field grows with its text by default. */
export const growingField: TextStyle | undefined = undefined;
