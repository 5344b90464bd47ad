/*
 * Shows the remaining and used quota of the site key, with buttons to query it and to add more.
 * The strings come from quotaTexts, which also covers a quota that has not been queried yet. The
 * usage bar needs a known, limited quota, since a share of an unlimited one has no meaning.
 */
import { Text, View } from "react-native";
import type { SiteQuota } from "@/domain/models/managed/quota";
import { AppButton } from "@/ui/kit/controls/app-button";
import { quotaTexts, usedPercent } from "./labels";
import { useManagedModelStyles } from "./styles";

interface SiteModelQuotaCardProps {
  /**
   * Null until there is a query result to show; the amounts then appear as dashes.
   */
  readonly quota: SiteQuota | null;
  readonly hasKey: boolean;
  readonly disabled: boolean;
  readonly busy: boolean;
  readonly onQuery: () => void;
  readonly onMerge: () => void;
}

export function SiteModelQuotaCard(props: SiteModelQuotaCardProps) {
  const { quota, hasKey, disabled, busy, onQuery, onMerge } = props;
  const styles = useManagedModelStyles();
  const texts = quotaTexts(quota, hasKey);
  // The comparison makes a null quota count as limited, so adding quota is possible before the
  // first query if a key is stored.
  const unlimited = quota?.unlimited === true;
  // The const assertion keeps tone as the literal "secondary"; as a plain string it would not fit
  // a prop typed as a union of tones.
  const button = { tone: "secondary", busy } as const;
  return (
    <View style={styles.card}>
      <Text style={styles.caption}>剩余额度</Text>
      <Text style={styles.amount}>{texts.remaining}</Text>
      <Text style={styles.text}>{texts.used}</Text>
      {quota && !unlimited && <UsedBar percent={usedPercent(quota)} />}
      <Text style={styles.caption}>{texts.time}</Text>
      <View style={styles.actions}>
        <AppButton {...button} label="查询额度" disabled={disabled || !hasKey} onPress={onQuery} />
        <AppButton
          {...button}
          label="增加额度"
          disabled={disabled || !hasKey || unlimited}
          onPress={onMerge}
        />
      </View>
      {unlimited && <Text style={styles.caption}>无限额度密钥无需增加额度。</Text>}
    </View>
  );
}

/**
 * Expects a percent from 0 to 100, as usedPercent caps it, because the number is also the width of
 * the bar. For 33.4 the numeric value is 33 and the spoken text "33.4%".
 */
function UsedBar({ percent }: { readonly percent: number }) {
  const styles = useManagedModelStyles();
  return (
    <View
      accessible
      role="progressbar"
      aria-label="小站额度已使用比例"
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={Math.round(percent)} // Android takes whole numbers only
      aria-valuetext={`${percent.toFixed(1)}%`}
      style={styles.track}
    >
      <View style={[styles.bar, { width: `${percent}%` }]} />
    </View>
  );
}
