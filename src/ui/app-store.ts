import { useStore } from "zustand";
import { runningApp } from "@/application/running-app";
import type { AppState } from "@/application/state";
import type { AppActions } from "@/application/store";

/** Reads one value of the app's state and draws again when it changes. Never build a new one here. */
export function useAppStore<Value>(select: (state: AppState & AppActions) => Value): Value {
  return useStore(runningApp, select);
}

/** The state at this very moment, for handlers that run after something was awaited. */
export const currentState = runningApp.getState;
