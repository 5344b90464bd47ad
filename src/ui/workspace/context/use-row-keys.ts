import type { RefObject } from "react";
import type { View } from "react-native";

/** Arrow-key navigation between tree rows; on the phone the system provides it. */
export function useRowKeys(_list: RefObject<View | null>, _rowIdPrefix: string): void {}
