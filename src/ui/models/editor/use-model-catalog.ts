/*
 * Fetches a provider's models and holds the last list. Each request takes a number, and after the
 * await it goes on only if requestInFlight still holds that number. Calling invalidate or
 * unmounting clears the ref, so a late answer changes no state and calls neither callback. A
 * failed listing leaves the models already shown in place.
 */
import { useEffect, useRef, useState } from "react";
import type { ModelActions } from "@/application/models/actions";
import { failureMessage } from "@/application/outcome";
import type { RemoteModel, RemoteModelsRequest } from "@/domain/models/remote-list";
import { MODELS_BUSY_MESSAGE } from "@/ui/models/messages";

interface ModelCatalogOptions {
  readonly list: ModelActions["listRemoteModels"];
  readonly onResult: (models: readonly RemoteModel[]) => void;
  readonly onError: (message: string) => void;
}

interface ModelCatalogState {
  readonly models: readonly RemoteModel[];
  /** The number of the request that `models` answers. */
  readonly resultVersion: number;
  readonly isListing: boolean;
}

/** One listing of a provider's models at a time. An answer that is no longer wanted is dropped. */
export function useModelCatalog({ list, onResult, onError }: ModelCatalogOptions) {
  const [state, setState] = useState<ModelCatalogState>({
    models: [],
    resultVersion: 0,
    isListing: false,
  });
  const requestCount = useRef(0);
  const requestInFlight = useRef<number | null>(null);
  useEffect(
    () => () => {
      requestInFlight.current = null;
    },
    [],
  );

  const fetchModels = async (request: RemoteModelsRequest, apiKey?: string) => {
    // The ref changes at once, whereas isListing would still be false for a second press before
    // the next render.
    if (requestInFlight.current !== null) return;
    requestCount.current += 1;
    const requestNumber = requestCount.current;
    requestInFlight.current = requestNumber;
    setState((shown) => ({ ...shown, isListing: true }));

    const outcome = await list(request, apiKey);
    if (requestInFlight.current !== requestNumber) return;
    requestInFlight.current = null;
    if (outcome.status !== "done") {
      setState((shown) => ({ ...shown, isListing: false }));
      return onError(failureMessage(outcome, MODELS_BUSY_MESSAGE));
    }
    // Duplicate ids collapse to the first one's place with the last one's data: a, b, a becomes
    // the later a, then b.
    const models = [...new Map(outcome.value.map((model) => [model.id, model])).values()];
    setState({ models, resultVersion: requestNumber, isListing: false });
    onResult(models);
  };

  const invalidate = () => {
    requestInFlight.current = null;
    // resultVersion stays at the last answered request although the list is now empty.
    setState((shown) => ({ ...shown, models: [], isListing: false }));
  };

  return { ...state, fetchModels, invalidate };
}
