/*
 * Steps through a list one page at a time, with the caller's text between the two buttons. It
 * keeps no page number itself: a press asks for the neighbouring page, and the display follows
 * when the caller passes the new one. Pages count from 1.
 */
import { Text, View } from "react-native";
import { useMarketplaceStyles } from "@/ui/community/styles";
import { AppButton } from "@/ui/kit/controls/app-button";

interface PagerProps {
  readonly page: { readonly page: number; readonly totalPages: number };
  readonly text: string;
  readonly loading: boolean;
  readonly onPage: (page: number) => void;
}

export function Pager({ page: { page, totalPages }, text, loading, onPage }: PagerProps) {
  const styles = useMarketplaceStyles();
  return (
    <View style={styles.line}>
      <AppButton
        label="上一页"
        tone="secondary"
        disabled={loading || page <= 1}
        onPress={() => onPage(page - 1)}
      />
      <Text style={[styles.emptyText, styles.flex]}>{text}</Text>
      <AppButton
        label="下一页"
        tone="secondary"
        disabled={loading || page >= totalPages}
        onPress={() => onPage(page + 1)}
      />
    </View>
  );
}
