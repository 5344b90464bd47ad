/*
 * Holds one page of plaza teams with its loading and error state. Each load takes a new signal,
 * which aborts the request before it, and only a result that is not null may change the state.
 * Paging and refreshing go through reload, which reuses the last filter.
 */
import { useEffect, useEffectEvent, useState } from "react";
import type {
  AgentTeamMarketplaceListFilter,
  AgentTeamMarketplacePage,
  AgentTeamMarketplaceSummary,
} from "@/domain/community/plaza/records";
import type { AppError } from "@/domain/core/app-error";
import { useAppStore } from "@/ui/app-store";
import { INITIAL_FILTER } from "@/ui/community/list/search";
import { useRequestSignal } from "@/ui/community/use-request-signal";
import { TEAM_PLAZA_PAGE_SIZE } from "./rules";

export type PlazaList = ReturnType<typeof usePlazaList>;

/** One page of the public list or of the author's own publications. It loads the first itself. */
export function usePlazaList(mine: boolean) {
  const list = useAppStore((app) => app.agentTeamPlazaActions.list);
  const nextSignal = useRequestSignal();
  const [request, setRequest] = useState<AgentTeamMarketplaceListFilter>(
    mine ? {} : INITIAL_FILTER,
  );
  const [page, setPage] = useState<AgentTeamMarketplacePage | null>(null);
  const [error, setError] = useState<AppError | null>(null);
  const [loading, setLoading] = useState(true);

  const load = async (next: AgentTeamMarketplaceListFilter) => {
    setRequest(next);
    setLoading(true);
    // The page size comes after the spread, so it wins over one in the filter.
    const result = await list({ ...next, pageSize: TEAM_PLAZA_PAGE_SIZE }, mine, nextSignal());
    if (result === null) return; // a newer load owns the state
    setLoading(false);
    // The page already held stays in place when a load fails; only a success replaces it and
    // clears the error.
    if ("error" in result) return setError(result.error);
    setPage(result.page);
    setError(null);
  };
  // Without a number it asks for the page on show, not the one last requested: if page 3 failed
  // while page 2 is held, it loads page 2.
  const reload = (number?: number) => void load({ ...request, page: number ?? page?.page ?? 1 });
  const loadFirstPage = useEffectEvent(() => reload(1));
  useEffect(() => loadFirstPage(), []);

  const patch = (id: string, fields: Partial<AgentTeamMarketplaceSummary>) =>
    setPage((held) => {
      if (held === null) return null;
      const items = held.items.map((item) => (item.id === id ? { ...item, ...fields } : item));
      return { ...held, items };
    });

  return { page, loading, error, load, reload, patch };
}
