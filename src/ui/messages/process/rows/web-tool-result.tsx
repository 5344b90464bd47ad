/*
 * Shows the outcome of a web tool inside an opened tool row. The cases are tried in a fixed order:
 * a failure text ends the search, then links are listed if there are any, then the raw summary is
 * shown, and a blank summary draws nothing. Pressing a link hands its URL to the platform through
 * `Linking`.
 */
import { Linking, Pressable, StyleSheet, Text, View } from "react-native";
import type { WebSource } from "@/domain/web-search/tool-summaries";
import { hostOf } from "@/domain/web-search/urls";
import { isSafeExternalUrl } from "@/ui/markdown/inline";
import type { ProcessTool } from "@/ui/messages/process/tools";
import { webToolFailure, webToolSources } from "@/ui/messages/process/web-tools";
import { control, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";
import { DetailSection, useDetailStyles } from "./detail";
import { PRESSED } from "./summary";

type WebToolResultProps = Pick<ProcessTool, "toolName" | "status" | "resultSummary">;

/** Why a web tool failed, or else its sources, or else whatever it answered. */
export function WebToolResult({ toolName, status, resultSummary }: WebToolResultProps) {
  const styles = useDetailStyles();
  const failure = webToolFailure(status, resultSummary);
  if (failure) return <DetailSection label="失败原因" value={failure} font="prose" />;
  // Filtering comes before counting, so the heading and the fallback below see only links that
  // passed the check. Of three sources with one turned away, the heading reads `来源 · 2`; with all
  // three turned away, the raw summary is shown instead.
  const sources = webToolSources(toolName, status, resultSummary).filter(({ url }) =>
    isSafeExternalUrl(url),
  );
  if (sources.length === 0) {
    // Trimming serves the test alone: a summary of mere spaces or line breaks counts as empty,
    // while any other is shown untrimmed.
    if (resultSummary.trim() === "") return null;
    return <DetailSection label="执行结果" value={resultSummary} font="prose" />;
  }
  return (
    <View style={styles.section}>
      <Text style={styles.label}>{`来源 · ${sources.length}`}</Text>
      {sources.map((source, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the list never changes, and may repeat a URL
        <SourceLink key={at} {...source} />
      ))}
    </View>
  );
}

function SourceLink({ title, url }: WebSource) {
  const styles = useStyles();
  // The fallback keeps a missing host from being read out as a word in the label; the second line
  // is then empty.
  const host = hostOf(url) ?? "";
  const open = () => {
    Linking.openURL(url).catch(() => {}); // no browser: nothing happens, as with any dead link
  };
  return (
    <Pressable
      role="link"
      aria-label={`${title}，${host}`}
      accessibilityHint="在浏览器中打开"
      hitSlop={4}
      onPress={open}
      style={({ pressed }) => [styles.link, pressed && PRESSED]}
    >
      <Text numberOfLines={2} style={styles.title}>
        {title}
      </Text>
      <Text numberOfLines={1} style={styles.host}>
        {host}
      </Text>
    </Pressable>
  );
}

const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    link: { minHeight: control.minimumTouchTarget, justifyContent: "center", gap: 2 },
    title: { ...typography.caption, textDecorationLine: "underline", color: colors.primary },
    host: { ...typography.micro, color: colors.faint },
  }),
);
