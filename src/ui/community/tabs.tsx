/*
 * Provides the tab row of the community pages and the state behind it. The hook keeps the chosen
 * tab together with the publication being edited, and the component draws the account strip, the
 * tabs and, on request, the dialog for binding an email. The two meet in the page, which passes
 * the hook's tab and select function to the component.
 */
import { useEffect, useState } from "react";
import { View } from "react-native";
import { SegmentedControl } from "@/ui/kit/controls/segmented-control";
import { MarketplaceBindEmail } from "./account/bind-email";
import { MarketplaceAccount } from "./account/strip";
import { useKeptState } from "./kept-state";
import { useMarketplaceStyles } from "./styles";

/**
 * The order here is the order on screen, and the tab type is derived from it. A new tab also needs
 * a label below.
 */
const TABS = ["browse", "mine", "publish"] as const;
type Tab = (typeof TABS)[number];

interface CommunityTabsProps {
  readonly label: string;
  readonly publishLabel: string;
  readonly selected: Tab;
  readonly disabled: boolean;
  readonly onSelect: (tab: Tab) => void;
}

/** The selected tab, and the own publication that the publish tab is changing. */
export function useCommunityTabs<Publication>() {
  const [place, setPlace, forgetPlace] = useKeptState<{
    tab: Tab;
    editing: Publication | null;
  }>("tab", () => ({ tab: "browse", editing: null }));
  // There is no dependency list, so this runs after every render.
  useEffect(() => {
    if (place.tab !== "publish") forgetPlace(); // the page opens there again only for its form
  });
  return {
    ...place,
    // Choosing a tab always drops the edited publication, so the publish tab opened this way is
    // for a new one.
    select: (tab: Tab) => setPlace({ tab, editing: null }),
    edit: (editing: Publication) => setPlace({ tab: "publish", editing }),
  };
}

/** The account strip and the row of tabs, above the marketplace and the plaza. */
export function CommunityTabs({
  label,
  publishLabel,
  selected,
  disabled,
  onSelect,
}: CommunityTabsProps) {
  const styles = useMarketplaceStyles();
  const [isBinding, setBinding] = useState(false);
  const labels = { browse: "广场", mine: "我的发布", publish: publishLabel };
  return (
    <>
      <MarketplaceAccount onBind={() => setBinding(true)} />
      <View style={styles.tabs}>
        <SegmentedControl
          role="group"
          label={label}
          options={TABS.map((value) => ({ value, label: labels[value] }))}
          value={selected}
          disabled={disabled}
          onChange={onSelect}
        />
      </View>
      {isBinding && <MarketplaceBindEmail onClose={() => setBinding(false)} />}
    </>
  );
}
