/*
 * Renders a scrolling page of sample controls, grouped into titled sections, with a header above
 * and two selects pinned below. Each sample group keeps its own small state for open menus,
 * switches and chosen values, so using one control re-renders its own group and leaves the others
 * alone. Actions end in toasts, navigation or local state; nothing is stored or deleted. The toast
 * and confirm hooks need their providers further up the tree. Fixed sample data sits in module
 * constants, and the groups share one themed style sheet.
 */
import { router } from "expo-router";
import { type ReactNode, useRef, useState } from "react";
import { ScrollView, StyleSheet, Text, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { radii, spacing, typography } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { themedStyles } from "@/ui/theme/themed-styles";
import { AppButton } from "./controls/app-button";
import { AppDisclosure } from "./controls/app-disclosure";
import { AppIcon, ICONS, type IconName } from "./controls/app-icon";
import { Divider } from "./controls/divider";
import { IconButton } from "./controls/icon-button";
import { ScreenHeader } from "./controls/screen-header";
import { SwitchRow } from "./controls/switch-row";
import { FieldLabel } from "./forms/field-label";
import { FormSelect } from "./forms/select";
import { FormTextInput } from "./forms/text-input";
import { KeyboardAvoidingContainer } from "./keyboard/avoiding-container";
import { ActionMenu } from "./modals/action-menu";
import { useConfirm } from "./modals/confirm-dialog";
import { ModalLayer } from "./modals/layer";
import { useAppToast } from "./toasts/app-toast";

/** A page for developers: every control in every state. */
export function KitGallery() {
  // The hook is declared as a constant at the end of the module. That works because components
  // call it while rendering, after the whole module has been evaluated.
  const styles = useStyles();
  // The top inset becomes padding of the outer container, so the header starts below the status
  // bar while the canvas colour still reaches the screen's edge.
  const insets = useSafeAreaInsets();
  return (
    <KeyboardAvoidingContainer style={[styles.screen, { paddingTop: insets.top }]}>
      <ScreenHeader
        eyebrow="Kit"
        title="控件一览"
        subtitle="每个控件的每种状态"
        leading={
          <IconButton icon="chevron-left" accessibilityLabel="返回" onPress={() => router.back()} />
        }
        action={<MoreMenu />}
      />
      <ScrollView keyboardShouldPersistTaps="handled" contentContainerStyle={styles.content}>
        <Buttons />
        <IconButtons />
        <Fields />
        <Rows />
        <Layers />
        <Icons />
      </ScrollView>
      <EdgeSelects />
    </KeyboardAvoidingContainer>
  );
}

/**
 * The menu is mounted only while `open` is true, so each opening starts with a fresh instance. The
 * button's ref goes to the menu as its anchor, and the same flag tells the button that it is
 * expanded.
 */
function MoreMenu() {
  const { showInfo } = useAppToast();
  const anchorRef = useRef<View>(null);
  const [open, setOpen] = useState(false);
  return (
    <>
      <IconButton
        ref={anchorRef}
        icon="more"
        accessibilityLabel="更多操作"
        expanded={open}
        onPress={() => setOpen(true)}
      />
      {open && (
        <ActionMenu
          anchorRef={anchorRef}
          label="更多操作"
          onClose={() => setOpen(false)}
          actions={[
            { label: "再开一页", icon: "plus", onPress: () => router.push("/kit-gallery?page=2") },
            { label: "重命名", icon: "edit", onPress: () => showInfo("重命名") },
            { label: "导出", icon: "download", disabled: true, onPress: () => {} },
            {
              label: "删除作品",
              icon: "trash",
              destructive: true,
              // Shows a message in place of a deletion, so the destructive style can be tried
              // without any loss.
              onPress: () => showInfo("删除"),
            },
          ]}
        />
      )}
    </>
  );
}

/**
 * Goes through the tones first, then the disabled, loading and busy states, then the compact and
 * inline sizes. The last button has a long description, which shows how the text wraps beside an
 * icon.
 */
function Buttons() {
  const styles = useStyles();
  // `as const` keeps the values literal and the object read-only.
  const tones = { primary: "保存", secondary: "预览", danger: "删除", ghost: "取消" } as const;
  // The names are listed again as a literal tuple because `Object.keys` would give plain strings,
  // which could not index `tones` or be passed as a tone. A new tone has to be added to both
  // constants to appear here.
  const toneNames = ["primary", "secondary", "danger", "ghost"] as const;
  return (
    <Section title="按钮">
      <View style={styles.wrap}>
        {toneNames.map((tone) => (
          <AppButton key={tone} tone={tone} label={tones[tone]} />
        ))}
      </View>
      <View style={styles.wrap}>
        <AppButton label="不可用" disabled />
        <AppButton label="载入中" loading />
        <AppButton label="正在保存" loading loadingPlacement="leading" tone="secondary" />
        <AppButton label="忙碌" busy icon="sync" />
      </View>
      <View style={styles.wrap}>
        <AppButton label="紧凑" compact icon="plus" />
        <AppButton label="已选" compact tone="secondary" selected />
        <AppButton label="行内" inline icon="edit" />
        <AppButton label="行内忙碌" inline busy />
      </View>
      <AppButton
        label="长篇小说"
        description="按卷和章节组织，适合三千章以内的连载；主编与副手共同维护伏笔、人物与时间线，章节越多越省心。"
        icon="book"
        tone="secondary"
      />
    </Section>
  );
}

/**
 * Each button has an icon and no visible text, so the accessibility label is the only name that it
 * gives to a screen reader.
 */
function IconButtons() {
  const styles = useStyles();
  return (
    <Section title="图标按钮">
      <View style={styles.wrap}>
        <IconButton icon="search" accessibilityLabel="查找" />
        <IconButton icon="book" accessibilityLabel="书架" selected />
        <IconButton icon="undo" accessibilityLabel="撤销" disabled />
        <IconButton icon="sync" accessibilityLabel="同步" busy />
        <IconButton icon="settings" accessibilityLabel="设置" compact />
      </View>
    </Section>
  );
}

/**
 * The three options differ on purpose: one has a description, one is plain and one is disabled.
 * The select in the form section and the one inside the bottom panel both use this list.
 */
const PROVIDERS = [
  { value: "deep", label: "深度", description: "想得更久，适合理清伏笔。" },
  { value: "quick", label: "快速" },
  { value: "local", label: "本机", disabled: true },
];

/**
 * The title field and the first select are controlled: what the user enters goes into state and
 * comes back as `value`. The two selects after them take fixed props and show the disabled and
 * busy states.
 */
function Fields() {
  const { showInfo } = useAppToast();
  const [title, setTitle] = useState("");
  // Starts with the value of the first option in `PROVIDERS`; the two must be changed together, or
  // the select starts with a value that is not in its list.
  const [value, setValue] = useState("deep");
  return (
    <Section title="表单">
      <View>
        <FieldLabel hint="最多 40 字">作品名</FieldLabel>
        <FormTextInput
          aria-label="作品名"
          placeholder="给作品起个名字"
          value={title}
          onChangeText={setTitle}
        />
      </View>
      <FormSelect
        title="思考强度"
        accessibilityLabel="选择思考强度"
        value={value}
        options={PROVIDERS}
        onChange={setValue}
        footerLabel="新建提供商"
        onFooterPress={() => showInfo("新建提供商")}
      />
      <FormSelect {...IDLE_SELECT} accessibilityLabel="不可用的选择" disabled />
      <FormSelect {...IDLE_SELECT} accessibilityLabel="忙碌的选择" busy />
    </Section>
  );
}

/**
 * Shared props for selects that cannot be used. The option list is empty, so the value matches no
 * option. The constant may stand below `Fields` because it is read during rendering and not while
 * the module loads.
 */
const IDLE_SELECT = { title: "模型", value: "暂无可用模型", options: [], onChange: () => {} };

/**
 * The disclosure, the switch and the row-shaped select each have their own state here, so they can
 * be operated independently of each other.
 */
function Rows() {
  const styles = useStyles();
  // The disclosure does not receive the text that it reveals. This flag is passed to it and also
  // decides whether the sibling line below it is rendered.
  const [expanded, setExpanded] = useState(false);
  const [on, setOn] = useState(true);
  const [font, setFont] = useState("serif");
  return (
    <Section title="行">
      <AppDisclosure
        accessibilityLabel="人物"
        expanded={expanded}
        onPress={() => setExpanded(!expanded)}
      >
        <Text style={styles.text}>人物</Text>
      </AppDisclosure>
      {expanded && <Text style={styles.text}>林晚，二十七岁，修钟表。</Text>}
      <Divider />
      <SwitchRow accessibilityLabel="自动保存" value={on} onChange={setOn} style={styles.switchRow}>
        <Text style={styles.text}>自动保存</Text>
      </SwitchRow>
      <FormSelect
        rowLabel="字体"
        title="正文字体"
        accessibilityLabel="正文字体"
        value={font}
        options={[
          { value: "serif", label: "宋体" },
          { value: "sans", label: "黑体" },
        ]}
        onChange={setFont}
      />
    </Section>
  );
}

/**
 * The repeated part is 16 × 6 = 96 characters without a space, so a toast has to cope with a word
 * that is wider than a phone's line.
 */
const LONG_FAILURE = `无法写入 books/${"0123456789abcdef".repeat(6)}/quillmere.json，请重试。`;

/**
 * Shows toasts, a confirmation and a bottom panel. The panel repeats a field, a select, a toast
 * button and the delete button, so that each can also be tried on top of an open layer.
 */
function Layers() {
  const styles = useStyles();
  const confirm = useConfirm();
  const toast = useAppToast();
  const [open, setOpen] = useState(false);
  // Both delete buttons share this function, so the question can be asked from the page and from
  // inside the open panel. The panel's `open` flag is left as it is.
  const deleteWork = async () => {
    // The promise gives the user's answer; the function waits here until the dialog is settled.
    const confirmed = await confirm({
      title: "删除剧情结构？",
      message: "“雨夜”及对应 Markdown 内容会被永久删除，此操作无法撤销。",
      confirmLabel: "删除",
      destructive: true,
    });
    // A refusal ends without a message.
    if (confirmed) toast.showSuccess("已删除。");
  };
  return (
    <Section title="提示与弹层">
      <View style={styles.wrap}>
        <AppButton compact label="成功" onPress={() => toast.showSuccess("作品已保存。")} />
        <AppButton compact label="错误" onPress={() => toast.showError(LONG_FAILURE)} />
        <AppButton compact label="提醒" onPress={() => toast.showWarning("内容较长。")} />
        <AppButton compact label="打开面板" onPress={() => setOpen(true)} />
        <AppButton compact label="删除…" tone="danger" onPress={deleteWork} />
      </View>
      {open && (
        <ModalLayer
          label="面板"
          closeLabel="关闭面板"
          placement="bottom"
          onClose={() => setOpen(false)}
        >
          <View style={styles.sheet}>
            <FormTextInput aria-label="附言" placeholder="附言" />
            <FormSelect
              title="强度"
              accessibilityLabel="面板里的选择"
              value="quick"
              options={PROVIDERS}
              onChange={() => {}}
            />
            <AppButton label="保存附言" onPress={() => toast.showSuccess("附言已保存。")} />
            <AppButton label="删除附言" tone="danger" onPress={deleteWork} />
          </View>
        </ModalLayer>
      )}
    </Section>
  );
}

/**
 * `Object.keys` is typed as plain strings. The filter lets each key through, since all of them
 * come from `ICONS` itself; its use is the type guard, which turns the result into a list of
 * `IconName`. New icons therefore appear on the page without a change here.
 */
const ICON_NAMES = Object.keys(ICONS).filter((name): name is IconName => name in ICONS);

function Icons() {
  const { colors } = useTheme();
  const styles = useStyles();
  return (
    <Section title="图标">
      <View style={styles.wrap}>
        {ICON_NAMES.map((name) => (
          <AppIcon key={name} name={name} size={24} color={colors.ink} />
        ))}
      </View>
    </Section>
  );
}

/**
 * Twenty options with the values "0" to "19", enough to need scrolling in a small popover. The
 * values are strings made from the index, so the "0" passed by the corner selects is the first
 * entry.
 */
const LONG_LIST = Array.from({ length: 20 }, (_, at) => ({ value: `${at}`, label: `第 ${at} 项` }));

/** Selects in the bottom corners, where a popover has the least space. */
function EdgeSelects() {
  // These selects are rendered after the scroll view and outside it, so they keep their place at
  // the bottom while the sections scroll. Their change handler does nothing, so the value stays
  // "0" whatever is picked.
  const styles = useStyles();
  return (
    <View style={styles.edge}>
      {["左下", "右下"].map((corner) => (
        <View key={corner} style={styles.corner}>
          <FormSelect
            title={corner}
            accessibilityLabel={`${corner}的选择`}
            value="0"
            options={LONG_LIST}
            onChange={() => {}}
          />
        </View>
      ))}
    </View>
  );
}

/**
 * Gives the groups a common heading and spacing. The heading role lets a screen reader jump from
 * one section to the next.
 */
function Section({ title, children }: { readonly title: string; readonly children: ReactNode }) {
  const styles = useStyles();
  return (
    <View style={styles.section}>
      <Text role="heading" style={styles.sectionTitle}>
        {title}
      </Text>
      {children}
    </View>
  );
}

/**
 * The styles that hold colours are built from the current theme's palette. `wrap` breaks a row of
 * controls onto new lines on narrow screens, and `edge` pushes its two children of width 96 to
 * opposite sides.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    screen: { flex: 1, backgroundColor: colors.canvas },
    content: { gap: spacing.xxl, padding: spacing.lg },
    section: { gap: spacing.md },
    sectionTitle: { ...typography.heading, color: colors.ink },
    text: { ...typography.body, color: colors.ink },
    wrap: { flexDirection: "row", flexWrap: "wrap", alignItems: "center", gap: spacing.md },
    switchRow: { justifyContent: "space-between", paddingHorizontal: spacing.lg },
    sheet: {
      gap: spacing.md,
      padding: spacing.lg,
      borderTopLeftRadius: radii.xl,
      borderTopRightRadius: radii.xl,
      backgroundColor: colors.surface,
    },
    edge: { flexDirection: "row", justifyContent: "space-between" },
    corner: { width: 96 },
  }),
);
