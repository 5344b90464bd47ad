/*
 * Shows two fixed sample replies through one of two Markdown renderers, chosen by the `v`
 * parameter of the address. Both renderers take the same `content`, so the page around them stays
 * the same and only the rendering differs.
 */
import { useLocalSearchParams } from "expo-router";
import { ScrollView, StyleSheet, Text } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { spacing } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { MessageMarkdown } from "./message-markdown";
import { OldMarkdown } from "./old-markdown";

/**
 * Holds a heading, paragraphs, list items and a quote but no box. The blank lines between the
 * items produce no blocks, so to the parser the items still follow each other directly.
 */
const SUGGESTIONS = `## 第三章修改建议

这一章的节奏很稳，但沈砚推门进屋以后，读者要等三段才知道他在找什么。可以把“信”提前。

- 开头先写雨声，再写他停在门外的那一下犹豫。

- 信压在杯底，不要让他立刻看见；让灯先晃一次。

- 结尾的对话删去解释，只留“你来得太晚了”。

> 他推开门，屋里没有人，桌上的灯却还亮着。

如果同意，我按这三处改，其余文字保持不动。`;

/**
 * Covers what the first sample lacks: a table whose last column is aligned right, a code line too
 * long for a phone, and two links. The second link's address is no web address, so
 * `isSafeExternalUrl` refuses it. The backticks are escaped because they would end the template
 * string.
 */
const BOXES_AND_LINKS = `| 人物 | 此刻的处境 | 不能让读者提前知道的事 | 下一次出场 |
| :-- | :-- | :-- | --: |
| 沈砚 | 站在门外，手里的伞已经坏了 | 信是他自己三年前写下的 | 第四章 |
| 阿宁 | 在渡口等最后一班船 | 船不会来 | 第五章 |

\`\`\`markdown
<!-- 这一行很长，长到在手机上必须横着滚动才能读完：雨从檐角落下来，一滴，又一滴，像有人在数着什么。 -->
\`\`\`

资料见[雨夜旧案](https://example.com/case)；[这一处](javascript:void 0)不是网址。`;

/** A developer page that renders a reply with the current renderer or the old one. */
export function MarkdownCompare() {
  // Only the exact value "before" selects the old renderer; without the parameter the current one
  // is shown.
  const isOld = useLocalSearchParams().v === "before";
  const { colors } = useTheme();
  const { top } = useSafeAreaInsets();
  const Markdown = isOld ? OldMarkdown : MessageMarkdown;
  return (
    <ScrollView
      style={{ backgroundColor: colors.surface }}
      contentContainerStyle={[styles.content, { paddingTop: top + spacing.lg }]}
    >
      <Text style={[styles.caption, { color: colors.muted }]}>
        {isOld ? "修改前：每个标题／列表项／引用各自一个 Text" : "修改后：文字块合并为一个 Text"}
      </Text>
      <Markdown content={SUGGESTIONS} />
      <Markdown content={BOXES_AND_LINKS} />
    </ScrollView>
  );
}

const styles = StyleSheet.create({
  content: { padding: spacing.lg, gap: spacing.lg },
  caption: { fontSize: 13 },
});
