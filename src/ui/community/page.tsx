import type { ReactNode, Ref } from "react";
import {
  FlatList,
  type FlatListProps,
  ScrollView,
  type StyleProp,
  type ViewStyle,
} from "react-native";
import { FORM_SCROLL_PROPS } from "@/ui/kit/keyboard/form-scroll-props";
import { useMarketplaceStyles } from "./styles";

interface ScrollPageProps {
  readonly children: ReactNode;
  readonly style?: StyleProp<ViewStyle>;
  readonly ref?: Ref<ScrollView>;
}

export function ScrollPage({ children, style, ref }: ScrollPageProps) {
  const styles = useMarketplaceStyles();
  return (
    <ScrollView ref={ref} {...FORM_SCROLL_PROPS} contentContainerStyle={[styles.page, style]}>
      {children}
    </ScrollView>
  );
}

/** A page that draws only the rows near the screen. */
export function ListPage<Row>(list: FlatListProps<Row> & { readonly ref?: Ref<FlatList<Row>> }) {
  const styles = useMarketplaceStyles();
  return (
    <FlatList
      {...FORM_SCROLL_PROPS}
      removeClippedSubviews={false} // on Android it takes the focus from a field in the header
      windowSize={5}
      contentContainerStyle={styles.page}
      {...list}
    />
  );
}
