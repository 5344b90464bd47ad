/*
 * Draws the usage report as five sections from one ModelUsageDashboard that arrives as a prop.
 * ModelUsageSections hands each section just its own part, and nothing here loads, stores or
 * changes data. Counts, times and bar widths go through the helpers of ./format, while TitledRow,
 * ValueRow and Bar give the sections a common layout. Lists are shown in the order in which they
 * arrive, so the cuts to recent days and calls depend on how the dashboard sorted them. A section
 * whose list is empty stays in place with a line of text instead of rows.
 */
import { Fragment, type ReactNode } from "react";
import { Text, View } from "react-native";
import type { ModelUsageDashboard, ModelUsageEntry } from "@/domain/models/usage-dashboard";
import { modelIdentity } from "@/domain/models/usage-ledger";
import { Divider } from "@/ui/kit/controls/divider";
import { SettingsSection } from "@/ui/settings/section";
import {
  ACTOR_LABELS,
  formatCallTime,
  formatCount,
  MODULE_LABELS,
  STATUS_LABELS,
  withBarWidths,
} from "./format";
import { useModelUsageStyles } from "./styles";

/**
 * Counted in trend entries, as the cut is made on the array and not on dates.
 */
const TREND_DAYS = 14;
const RECENT_CALLS = 10;

export function ModelUsageSections({ dashboard }: { readonly dashboard: ModelUsageDashboard }) {
  return (
    <>
      <Overview totals={dashboard.totals} />
      <Trend trend={dashboard.trend} />
      <Modules modules={dashboard.modules} />
      <Models models={dashboard.models} />
      <RecentCalls recent={dashboard.recent} />
    </>
  );
}

function Overview({ totals }: Pick<ModelUsageDashboard, "totals">) {
  const styles = useModelUsageStyles();
  // The total comes from the dashboard as it is and is not added up here. The cache card does add:
  // 300 read and 50 written give 350, with both parts in its note.
  const { total, input, output, cacheRead, cacheWrite, requests } = totals;
  return (
    <SettingsSection label="用量概览">
      <View accessibilityRole="summary" aria-label="用量概览" style={styles.summaryCards}>
        <SummaryCard label="总 Token" value={formatCount(total)} note={callCount(requests)} />
        <SummaryCard label="输入 Token" value={formatCount(input)} note="发送给模型" />
        <SummaryCard label="输出 Token" value={formatCount(output)} note="模型生成" />
        <SummaryCard
          label="缓存 Token"
          value={formatCount(cacheRead + cacheWrite)}
          note={`读 ${formatCount(cacheRead)} · 写 ${formatCount(cacheWrite)}`}
        />
      </View>
    </SettingsSection>
  );
}

/**
 * The card is one accessible element, so a screen reader speaks label, value and note in one go
 * from the aria-label. Text added to the card must be added to that label too, or it will not be
 * heard.
 */
function SummaryCard({ label, value, note }: Readonly<Record<"label" | "value" | "note", string>>) {
  const styles = useModelUsageStyles();
  return (
    <View
      accessible
      role="group"
      aria-label={`${label}，${value}，${note}`}
      style={[styles.card, styles.summaryCard]}
    >
      <Text style={styles.note}>{label}</Text>
      <Text style={styles.summaryValue}>{value}</Text>
      <Text style={styles.note}>{note}</Text>
    </View>
  );
}

function Trend({ trend }: Pick<ModelUsageDashboard, "trend">) {
  const styles = useModelUsageStyles();
  // Bar widths are worked out from the whole trend before the cut, so days that are not shown are
  // part of that input. The cut takes the end of the array, which means the trend must run from
  // oldest to newest: of 20 entries, indices 6 to 19 stay. With exactly 14 nothing is dropped, and
  // the note about the limit does not appear.
  const days = withBarWidths(trend).slice(-TREND_DAYS);
  return (
    <SettingsSection label="用量趋势">
      <View style={styles.card}>
        {days.map(({ day, totals, percent }) => (
          <View
            key={day}
            accessible
            role="group"
            aria-label={`${day}，${formatCount(totals.total)} Token`}
            style={styles.entry}
          >
            <ValueRow label={day} value={formatCount(totals.total)} />
            <Bar percent={percent} />
          </View>
        ))}
        {trend.length === 0 && <Text style={styles.note}>当前时间范围没有用量记录。</Text>}
        {trend.length > TREND_DAYS && (
          <Text style={styles.note}>{`仅显示最近 ${TREND_DAYS} 个有记录的日期。`}</Text>
        )}
      </View>
    </SettingsSection>
  );
}

/**
 * Rows are keyed by module, so a module may occur only once in the list. The divider comes before
 * each row but the first, which leaves none at the card's edges.
 */
function Modules({ modules }: Pick<ModelUsageDashboard, "modules">) {
  const styles = useModelUsageStyles();
  return (
    <SettingsSection label="按功能">
      <View style={styles.card}>
        {withBarWidths(modules).map(({ module, totals, percent }, index) => (
          <Fragment key={module}>
            {index > 0 && <Divider />}
            <View style={styles.entry}>
              <TitledRow title={MODULE_LABELS[module]} note={callCount(totals.requests)}>
                <Text style={styles.value}>{`${formatCount(totals.total)} Token`}</Text>
              </TitledRow>
              <Bar percent={percent} />
            </View>
          </Fragment>
        ))}
        {modules.length === 0 && <Text style={styles.note}>当前时间范围没有功能用量。</Text>}
      </View>
    </SettingsSection>
  );
}

/**
 * An entry is spread into the card's props, so a field added to ModelUsageEntry reaches
 * ModelUsageCard without a change here.
 */
function Models({ models }: Pick<ModelUsageDashboard, "models">) {
  const styles = useModelUsageStyles();
  return (
    <SettingsSection label="按模型">
      {models.map((entry) => (
        <ModelUsageCard key={modelIdentity(entry.model)} {...entry} />
      ))}
      {models.length === 0 && (
        <View style={styles.card}>
          <TitledRow title="还没有模型用量" note="从现在起，本机的模型调用会显示在这里。" />
        </View>
      )}
    </SettingsSection>
  );
}

/**
 * lastUsedAt is compared with undefined, not tested for truth, so only a missing time reads as not
 * used yet.
 */
function ModelUsageCard({ model, current, totals, lastUsedAt }: ModelUsageEntry) {
  const styles = useModelUsageStyles();
  const { input, output, total, requests } = totals;
  return (
    <View style={styles.card}>
      <TitledRow title={model.label} note={`${model.provider} · ${model.modelId}`}>
        <Text style={styles.note}>{current ? "当前配置" : "历史模型"}</Text>
      </TitledRow>
      <Divider />
      <View style={styles.entry}>
        <ValueRow label="总 Token" value={formatCount(total)} />
        <Text style={styles.note}>
          {`输入 ${formatCount(input)} · 输出 ${formatCount(output)} · ${callCount(requests)}`}
        </Text>
        <Text style={styles.note}>
          {lastUsedAt === undefined ? "尚未使用" : `最近使用：${formatCallTime(lastUsedAt)}`}
        </Text>
      </View>
    </View>
  );
}

/**
 * Keeps the first ten calls, so they must arrive newest first, the reverse of the trend's order.
 */
function RecentCalls({ recent }: Pick<ModelUsageDashboard, "recent">) {
  const styles = useModelUsageStyles();
  return (
    <SettingsSection label="最近调用">
      <View style={styles.card}>
        {recent.slice(0, RECENT_CALLS).map((call, index) => (
          <Fragment key={call.id}>
            {index > 0 && <Divider />}
            <TitledRow
              title={call.model.label}
              note={[
                MODULE_LABELS[call.module],
                ACTOR_LABELS[call.actor],
                formatCallTime(call.occurredAt),
              ].join(" · ")}
            >
              <Text style={styles.value}>{formatCount(call.tokens.total)}</Text>
              <Text style={styles.note}>{STATUS_LABELS[call.status]}</Text>
            </TitledRow>
          </Fragment>
        ))}
        {recent.length === 0 && <Text style={styles.note}>当前时间范围没有最近调用。</Text>}
      </View>
    </SettingsSection>
  );
}

interface TitledRowProps {
  readonly title: string;
  readonly note: string;
  /** Stands at the right. */
  readonly children?: ReactNode;
}

/**
 * The left side takes the free width and may shrink, so a long title wraps instead of pushing the
 * right side out. Without children the right side is still drawn, but empty.
 */
function TitledRow({ title, note, children }: TitledRowProps) {
  const styles = useModelUsageStyles();
  return (
    <View style={styles.row}>
      <View style={styles.rowStart}>
        <Text style={styles.title}>{title}</Text>
        <Text style={styles.note}>{note}</Text>
      </View>
      <View style={styles.rowEnd}>{children}</View>
    </View>
  );
}

function ValueRow({ label, value }: { readonly label: string; readonly value: string }) {
  const styles = useModelUsageStyles();
  return (
    <View style={styles.row}>
      <Text style={[styles.note, styles.rowStart]}>{label}</Text>
      <Text style={styles.value}>{value}</Text>
    </View>
  );
}

/**
 * Hidden from screen readers because the same usage stands next to it as text. Nothing is clamped
 * here, so percent must already lie between 0 and 100.
 */
function Bar({ percent }: { readonly percent: number }) {
  const styles = useModelUsageStyles();
  return (
    <View aria-hidden style={styles.track}>
      <View style={[styles.bar, { width: `${percent}%` }]} />
    </View>
  );
}

function callCount(requests: number): string {
  return `${formatCount(requests)} 次调用`;
}
