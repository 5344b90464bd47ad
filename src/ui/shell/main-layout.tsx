import { Stack } from "expo-router";
import { Platform } from "react-native";
import { PlainStack } from "./plain-stack";

/** Not on an author's phone, where any other app could open them by a link. */
const HAS_GALLERIES = __DEV__ || Platform.OS === "web";

/** The workspace, and every other screen above it. A route file needs no line here to be one. */
export function MainLayout() {
  return (
    <PlainStack>
      <Stack.Screen name="index" />
      <Stack.Protected guard={HAS_GALLERIES}>
        <Stack.Screen name="kit-gallery" />
        <Stack.Screen name="pager-gallery" />
      </Stack.Protected>
    </PlainStack>
  );
}
