import { Stack } from "expo-router";
import { Platform } from "react-native";
import { PlainStack } from "./plain-stack";

/** Off in release builds for the phone, where any app could open the gallery by a link. */
const HAS_GALLERY = __DEV__ || Platform.OS === "web";

/** The main stack, with the workspace at its root. New route files need no entry here. */
export function MainLayout() {
  return (
    <PlainStack>
      <Stack.Screen name="index" />
      <Stack.Protected guard={HAS_GALLERY}>
        <Stack.Screen name="kit-gallery" />
      </Stack.Protected>
    </PlainStack>
  );
}
