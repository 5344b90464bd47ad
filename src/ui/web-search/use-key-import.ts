/*
 * Runs the import of a key from listing the candidates to the final message. `start` lists them
 * and either imports at once or stores an `offer`, which waits for `choose` or `cancel`. Listing
 * and importing go through the same exclusive task, so `busy` covers both.
 */
import { useState } from "react";
import type {
  WebSearchKeyImportCandidate,
  WebSearchKeyImportOffer,
} from "@/domain/web-search/key-import";
import type { WebSearchProviderId } from "@/domain/web-search/providers";
import { useAppStore } from "@/ui/app-store";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { useExclusiveTask } from "@/ui/models/use-exclusive-task";
import { WEB_SEARCH_PROVIDER_LABELS } from "./labels";
import { useSucceeded } from "./use-succeeded";

/** Imports a model's key. It asks first when there is a choice, or a saved key would be lost. */
export function useKeyImport(
  providerId: WebSearchProviderId,
  /** Search is on, and with this provider. */
  isInUse: boolean,
  onImported: () => void,
) {
  const actions = useAppStore((app) => app.webSearchActions);
  const { showInfo, showSuccess } = useAppToast();
  const succeeded = useSucceeded();
  const [running, runExclusive] = useExclusiveTask<"import">();
  const [offer, setOffer] = useState<WebSearchKeyImportOffer | null>(null);
  const { short, importRequirement } = WEB_SEARCH_PROVIDER_LABELS[providerId];

  const importKey = async ({ sourceModelId, matchesCurrentKey }: WebSearchKeyImportCandidate) => {
    // A matching key is skipped just when it is in use. Otherwise the import still goes ahead,
    // because it also turns search on.
    if (matchesCurrentKey && isInUse) return showInfo("联网搜索已在使用该密钥。");
    if (!succeeded(await actions.importKey(providerId, sourceModelId))) return;
    onImported();
    showSuccess(`已导入 ${short} 密钥，联网搜索已启用。`);
  };

  const listAndDecide = async () => {
    const listed = await actions.listCandidates(providerId);
    if (!succeeded(listed)) return;
    const { candidates, hasCurrentKey } = listed.value;
    const [first] = candidates;
    if (!first) return showInfo(`没有可导入的密钥：需要${importRequirement}的自定义模型。`);
    // One candidate and no saved key imports directly; one candidate that differs from the saved
    // key asks first. Two candidates ask even if one of them matches.
    const mustAsk = candidates.length > 1 || (hasCurrentKey && !first.matchesCurrentKey);
    // Returning the import's promise keeps it within the task that did the listing.
    return mustAsk ? setOffer(listed.value) : importKey(first);
  };

  return {
    busy: running !== null,
    offer,
    start: () => void runExclusive("import", listAndDecide),
    cancel: () => setOffer(null),
    choose: (candidate: WebSearchKeyImportCandidate) => {
      // The offer is dropped before the import starts, so it does not come back if the import
      // fails.
      setOffer(null);
      void runExclusive("import", () => importKey(candidate));
    },
  };
}
