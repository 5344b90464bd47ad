import type { RefObject } from "react";
import type { View } from "react-native";

/** Lets a keyboard walk through the rows of a tree; on the phone the system does. */
export function useRowKeys(_list: RefObject<View | null>, _rowIdPrefix: string): void {}
