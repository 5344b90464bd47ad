import type { MarketplaceListFilter } from "@/domain/community/marketplace/content";
import { contentLabels, kindLabels, libraryLabels, statusLabels } from "@/ui/community/labels";
import { FilterSelect, INITIAL_FILTER, SearchPanel } from "@/ui/community/list/search";

interface MarketplaceFiltersProps {
  readonly filter: MarketplaceListFilter;
  readonly mine: boolean;
  readonly pending: boolean;
  readonly onChange: (filter: MarketplaceListFilter) => void;
  readonly onSearch: () => void;
}

const SORT_LABELS = { latest: "最新", popular: "热门", downloads: "下载量", likes: "点赞量" };

export function MarketplaceFilters({
  filter,
  mine,
  pending,
  onChange,
  onSearch,
}: MarketplaceFiltersProps) {
  const { query, contentType, kind, libraryType, status, sort = "latest" } = filter;
  const conditions = [contentType, kind, libraryType, mine ? status : sort !== "latest"];
  return (
    <SearchPanel
      fieldLabel="搜索技能广场"
      buttonLabel="搜索技能广场内容"
      placeholder="搜索名称、简介或作者"
      caption={mine ? "管理已发布的技能与技能库" : "发现技能、技能库与技能组"}
      query={query}
      conditionCount={conditions.filter(Boolean).length}
      pending={pending}
      onQuery={(query) => onChange({ ...filter, query })}
      onReset={() => onChange(INITIAL_FILTER)}
      onSearch={onSearch}
    >
      <FilterSelect
        title="内容类型"
        anyLabel="全部内容"
        labels={contentLabels}
        value={contentType}
        onChange={(contentType) => onChange({ ...filter, contentType })}
      />
      <FilterSelect
        title="技能分类"
        anyLabel="全部分类"
        labels={kindLabels}
        value={kind}
        onChange={(kind) => onChange({ ...filter, kind })}
      />
      <FilterSelect
        title="作品类型"
        anyLabel="全部作品类型"
        labels={libraryLabels}
        value={libraryType}
        onChange={(libraryType) => onChange({ ...filter, libraryType })}
      />
      {mine ? (
        <FilterSelect
          title="发布状态"
          anyLabel="全部状态"
          labels={statusLabels}
          value={status}
          onChange={(status) => onChange({ ...filter, status })}
        />
      ) : (
        <FilterSelect
          title="排序"
          labels={SORT_LABELS}
          value={sort}
          onChange={(sort) => onChange({ ...filter, sort })}
        />
      )}
    </SearchPanel>
  );
}
