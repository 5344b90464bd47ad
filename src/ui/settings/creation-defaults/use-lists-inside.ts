import type { RefObject } from "react";
import type { FlatList } from "react-native";

/** On a phone, lists inside a list know their place. */
export function useListsInside(_list: RefObject<FlatList | null>): void {}
