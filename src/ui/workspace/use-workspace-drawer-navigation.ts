import { type Href, useIsFocused, useNavigation, useRouter } from "expo-router";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { Keyboard, Platform } from "react-native";
import { useAppToast } from "@/ui/kit/toasts/app-toast";

/** The part of the stack navigator's API that is used here. */
interface StackNavigation {
  isFocused(): boolean;
  addListener(event: "focus" | "blur", listener: () => void): () => void;
  addListener(
    event: "transitionEnd",
    listener: (event: { readonly data: { readonly closing: boolean } }) => void,
  ): () => void;
}

/**
 * Opens screens from the drawer, one at a time. `onCovered` is called once the new screen covers
 * the workspace, so that the drawer closes unseen, or else when the author returns.
 */
export function useWorkspaceDrawerNavigation(onCovered: () => void) {
  const router = useRouter();
  const navigation = useNavigation<StackNavigation>();
  const isFocused = useIsFocused();
  const { showError } = useAppToast();
  const [navigating, setNavigating] = useState(false);
  const inFlight = useRef(false); // a second tap may come before the re-render

  const finish = useEffectEvent(() => {
    if (!inFlight.current) return;
    inFlight.current = false;
    onCovered();
    setNavigating(false);
  });
  useEffect(() => {
    const subscriptions = [
      navigation.addListener("focus", () => finish()),
      navigation.addListener("transitionEnd", ({ data }) => {
        if (data.closing && !navigation.isFocused()) finish();
      }),
    ];
    // A browser shows the new screen at once and fires no `transitionEnd`.
    if (Platform.OS === "web") subscriptions.push(navigation.addListener("blur", () => finish()));
    return () => {
      for (const unsubscribe of subscriptions) unsubscribe();
    };
  }, [navigation]);

  return {
    isFocused,
    navigating,
    open(route: Href) {
      if (inFlight.current || !navigation.isFocused()) return;
      inFlight.current = true;
      setNavigating(true);
      Keyboard.dismiss();
      try {
        router.push(route);
      } catch {
        inFlight.current = false;
        setNavigating(false);
        showError("暂时无法打开设置，请重试。");
      }
    },
  };
}
