import { View } from "react-native";

export function TouchMargin({ by }: { readonly by: number }) {
  return <View style={{ position: "absolute", top: -by, right: -by, bottom: -by, left: -by }} />;
}
