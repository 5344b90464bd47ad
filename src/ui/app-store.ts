import { useStore } from "zustand";
import { runningApp } from "@/application/running-app";
import type { AppState } from "@/application/state";
import type { AppActions } from "@/application/store";

/** Selects one value of the store. The selector must not build a new object or array. */
export function useAppStore<Value>(select: (state: AppState & AppActions) => Value): Value {
  return useStore(runningApp, select);
}

/** The latest state, for handlers that continue after an `await`. */
export const currentState = runningApp.getState;
