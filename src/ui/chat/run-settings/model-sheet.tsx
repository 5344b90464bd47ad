import { Fragment, type ReactNode, useState } from "react";
import { StyleSheet, Text, View } from "react-native";
import type { AgentRunSettings } from "@/domain/agent/run-request";
import { isModelReady } from "@/domain/models/readiness";
import type { CustomModelConfig } from "@/domain/models/settings";
import { ComposerSheet, SheetButton, SheetHeader } from "@/ui/chat/sheets/sheet";
import { control, spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";
import { WebSearchRunOption, type WebSearchRunOptionProps } from "@/ui/web-search/run-option";
import { thinkingLevelLabel, thinkingOptionsForModel } from "./labels";
import { groupModelsBySource } from "./model-groups";
import { ConfigRow, ModelOption, ValueOption } from "./model-sheet-rows";
import { SelectedItemScroll } from "./selected-item-scroll";

interface ConversationModelConfigModalProps {
  readonly models: readonly CustomModelConfig[];
  readonly selectedModelId: string;
  readonly credentialConfiguredByModelId: Readonly<Record<string, boolean>>;
  readonly settings: AgentRunSettings;
  readonly subtitle?: string;
  /** Shown between the header and the models. */
  readonly usageRow?: ReactNode;
  readonly webSearch?: WebSearchRunOptionProps | undefined;
  readonly onSelectModel: (modelId: string) => void;
  readonly onChangeSettings: (settings: AgentRunSettings) => void;
  readonly onClose: () => void;
}

type OptionPage = "thinking" | "temperature";

const TITLE = "模型配置";

/** The sheet for choosing the model, its thinking level and its temperature. Open while mounted. */
export function ConversationModelConfigModal(props: ConversationModelConfigModalProps) {
  const { models, selectedModelId, settings, onChangeSettings, onClose } = props;
  const [page, setPage] = useState<"main" | OptionPage>("main");
  const model = models.find(({ id }) => id === selectedModelId) ?? models[0];
  const showMain = () => setPage("main");
  const change = (changed: Partial<AgentRunSettings>) => {
    onChangeSettings({ ...settings, ...changed });
    showMain();
  };
  const share = props.webSearch ? 0.6 : 0.48;
  return (
    <ComposerSheet label={TITLE} closeLabel="关闭模型配置" maxHeightShare={share} onClose={onClose}>
      {page === "main" && <ConfigMain {...props} onOpenPage={setPage} />}
      {page === "thinking" && (
        <ConfigOptions
          title="思考等级"
          options={model ? thinkingOptionsForModel(model) : []}
          value={settings.thinkingLevel}
          onSelect={(thinkingLevel) => change({ thinkingLevel })}
          onBack={showMain}
        />
      )}
      {page === "temperature" && (
        <ConfigOptions
          title="温度"
          options={model?.temperatureOptions.map((value) => ({ value, label: `${value}` })) ?? []}
          value={settings.temperature}
          onSelect={(temperature) => change({ temperature })}
          onBack={showMain}
        />
      )}
    </ComposerSheet>
  );
}

function ConfigMain({
  models,
  selectedModelId,
  credentialConfiguredByModelId,
  settings,
  subtitle = "模型选择保存到当前对话",
  usageRow,
  webSearch,
  onSelectModel,
  onOpenPage,
  onClose,
}: ConversationModelConfigModalProps & { readonly onOpenPage: (page: OptionPage) => void }) {
  const styles = useStyles();
  const openSettings = () => {
    onClose();
    webSearch?.onOpenSettings?.();
  };
  return (
    <>
      <SheetHeader title={TITLE} subtitle={subtitle} onClose={onClose} />
      {usageRow}
      <SelectedItemScroll label="模型">
        {(onSelectedRowLayout) =>
          groupModelsBySource(models).map((group) => (
            <Fragment key={group.provider}>
              <Text role="heading" aria-level={2} style={styles.group}>
                {group.label}
              </Text>
              {group.models.map((model) => (
                <ModelOption
                  key={model.id}
                  model={model}
                  configured={isModelReady(model, credentialConfiguredByModelId[model.id] === true)}
                  selected={model.id === selectedModelId}
                  onPress={() => onSelectModel(model.id)}
                  onSelectedRowLayout={onSelectedRowLayout}
                />
              ))}
            </Fragment>
          ))
        }
      </SelectedItemScroll>
      <View style={styles.settings}>
        <ConfigRow
          label="思考等级"
          value={thinkingLevelLabel(settings.thinkingLevel)}
          onPress={() => onOpenPage("thinking")}
        />
        {settings.thinkingLevel === "off" && (
          <ConfigRow
            label="温度"
            value={`${settings.temperature}`}
            onPress={() => onOpenPage("temperature")}
          />
        )}
        {webSearch && (
          <WebSearchRunOption
            {...webSearch}
            onOpenSettings={webSearch.onOpenSettings && openSettings}
          />
        )}
      </View>
    </>
  );
}

interface ConfigOptionsProps<Value> {
  readonly title: string;
  readonly options: readonly { readonly value: Value; readonly label: string }[];
  readonly value: Value;
  readonly onSelect: (value: Value) => void;
  readonly onBack: () => void;
}

function ConfigOptions<Value extends string | number>({
  title,
  options,
  value,
  onSelect,
  onBack,
}: ConfigOptionsProps<Value>) {
  const styles = useStyles();
  return (
    <>
      <View style={styles.optionsHeader}>
        <SheetButton icon="chevron-left" label="返回模型配置" onPress={onBack} />
        <Text role="heading" style={styles.optionsTitle}>
          {title}
        </Text>
      </View>
      <SelectedItemScroll label={title}>
        {(onSelectedRowLayout) =>
          options.map((option) => (
            <ValueOption
              key={option.value}
              label={option.label}
              selected={option.value === value}
              onPress={() => onSelect(option.value)}
              onSelectedRowLayout={onSelectedRowLayout}
            />
          ))
        }
      </SelectedItemScroll>
    </>
  );
}

const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    group: {
      ...typography.caption,
      paddingHorizontal: spacing.sm,
      paddingVertical: spacing.xxs,
      color: colors.faint,
    },
    settings: {
      paddingHorizontal: spacing.sm,
      paddingVertical: spacing.xxs,
      borderTopWidth: StyleSheet.hairlineWidth,
      borderTopColor: colors.borderSoft,
    },
    optionsHeader: {
      flexDirection: "row",
      alignItems: "center",
      paddingRight: control.minimumTouchTarget, // as wide as the back button, to centre the title
      borderBottomWidth: StyleSheet.hairlineWidth,
      borderBottomColor: colors.borderSoft,
    },
    optionsTitle: {
      ...typography.heading,
      flex: 1,
      fontSize: 14,
      textAlign: "center",
      color: colors.ink,
    },
  }),
);
