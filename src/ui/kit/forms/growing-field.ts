import type { TextStyle } from "react-native";

/** A phone's field of several lines grows with its text by itself. */
export const growingField: TextStyle | undefined = undefined;
