import type { AgentTeamMarketplaceListFilter } from "@/domain/community/plaza/records";
import { FilterSelect, INITIAL_FILTER, SearchPanel } from "@/ui/community/list/search";
import { teamTypeLabels } from "@/ui/teams/settings/card";
import { teamPlazaSortLabels } from "./rules";

interface TeamPlazaFiltersProps {
  readonly filter: AgentTeamMarketplaceListFilter;
  readonly pending: boolean;
  readonly onChange: (filter: AgentTeamMarketplaceListFilter) => void;
  readonly onSearch: () => void;
}

export function TeamPlazaFilters({ filter, pending, onChange, onSearch }: TeamPlazaFiltersProps) {
  const { query, workspaceType, sort = "latest" } = filter;
  return (
    <SearchPanel
      fieldLabel="搜索团队广场"
      buttonLabel="搜索团队"
      placeholder="搜索团队名称、简介或作者"
      caption="广场只收录完整团队，不单独发布子智能体"
      query={query}
      conditionCount={[workspaceType, sort !== "latest"].filter(Boolean).length}
      pending={pending}
      onQuery={(query) => onChange({ ...filter, query })}
      onReset={() => onChange(INITIAL_FILTER)}
      onSearch={onSearch}
    >
      <FilterSelect
        title="写作类型"
        anyLabel="全部类型"
        labels={teamTypeLabels}
        value={workspaceType}
        onChange={(workspaceType) => onChange({ ...filter, workspaceType })}
      />
      <FilterSelect
        title="排序"
        labels={teamPlazaSortLabels}
        value={sort}
        onChange={(sort) => onChange({ ...filter, sort })}
      />
    </SearchPanel>
  );
}
