import type { RefObject } from "react";
import type { FlatList } from "react-native";

/** On the phone, nested lists measure their offset correctly. */
export function useNestedListFix(_list: RefObject<FlatList | null>): void {}
