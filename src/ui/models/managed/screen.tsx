/*
 * Puts together the management page for one source of models, with the site's key and quota
 * section added for the site. Store selectors supply the settings and locks, from which the page
 * derives two flags, disabled and busy, and passes them down to its controls. Each action calls
 * the store, awaits an outcome and hands it to report for a toast; the changed lists and switches
 * come back through the selectors. The free page also refreshes its catalog by itself once it is
 * possible.
 */
import { useEffect, useRef } from "react";
import { ActivityIndicator, Linking, ScrollView, Text, View } from "react-native";
import { isBlocked, isModelManagementPending, isRunActive } from "@/application/busy-flags";
import { type ManagedSource, managedModels } from "@/domain/models/managed/config";
import type { CustomModelConfig } from "@/domain/models/settings";
import { currentState, useAppStore } from "@/ui/app-store";
import { AppButton } from "@/ui/kit/controls/app-button";
import { KeyboardAvoidingContainer } from "@/ui/kit/keyboard/avoiding-container";
import { FORM_SCROLL_PROPS } from "@/ui/kit/keyboard/form-scroll-props";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { useExclusiveTask } from "@/ui/models/use-exclusive-task";
import { settingsPage } from "@/ui/settings/page";
import { RunNotice } from "@/ui/settings/run-notice";
import { SettingsScreen } from "@/ui/settings/screen";
import { useTheme } from "@/ui/theme/provider";
import { ManagedModelCard } from "./card";
import { enabledModelsSummary, PAGE_TEXTS } from "./labels";
import { SiteAccount } from "./site-account";
import { useManagedModelStyles } from "./styles";
import { useReport } from "./use-report";

interface SourceProps {
  readonly source: ManagedSource;
}

/** The page of the free models, or of the official site's. */
export function ManagedModelsScreen({ source }: SourceProps) {
  const { colors } = useTheme();
  const styles = useManagedModelStyles();
  const settings = useAppStore((app) => app.modelSettings);
  // Looked up by model id. An id without an entry is undefined, hence the comparison with true
  // where a card needs a boolean.
  const savedKeys = useAppStore((app) => app.credentialConfiguredByModelId);
  const isConfigured = useAppStore((app) => app.managedModelsConfigured);
  // Drives the spinner and the loading text only; it does not block any control by itself.
  const isPending = useAppStore(isModelManagementPending);
  const isLocked = useAppStore((app) => isBlocked(app, "model-change"));
  // Conditions under which the controls are unavailable, as opposed to busy, which covers a lock
  // on model changes or a running test. An environment without the managed service ends up here
  // too.
  const disabled =
    useAppStore((app) => isRunActive(app) || isBlocked(app, "read")) || !isConfigured;
  // Holds the id of the model under test, so one value serves both to mark its card and to make
  // the others busy.
  const [testedId, runTest] = useExclusiveTask<string>();
  const report = useReport();
  // Must wait for the lock to be released. Once isLocked turns false the argument becomes true and
  // the effect inside gets its chance.
  useFirstRefresh(source === "free" && isConfigured && !isLocked);

  const texts = PAGE_TEXTS[source];
  const busy = isLocked || testedId !== null;
  // Unfiltered, so the empty notice appears only if there are no retired models either.
  const models = managedModels(settings, source);
  // A missing retired flag counts as current. This filter and the next are exact opposites, so a
  // model lands in one of the two lists, and retired ones are drawn last.
  const current = models.filter(({ managed }) => !managed?.retired);
  const retired = models.filter(({ managed }) => managed?.retired);
  // Derived from the models, not from a flag of its own: one current model with a stored key is
  // enough, while a key of a retired model does not count. An empty list therefore means no key.
  const hasKey = current.some(({ id }) => savedKeys[id]);

  // The actions are read through currentState() when pressed, so the page need not subscribe to
  // them.
  const refresh = async () =>
    report(await currentState().refreshManagedModels(source), "模型目录已更新。");
  const toggle = async ({ id }: CustomModelConfig, enabled: boolean) => {
    // The switch is not moved ahead of the result. It follows the settings in the store, so a
    // refused change leaves it where it was.
    const outcome = await currentState().setManagedModelEnabled(id, enabled);
    report(outcome, enabled ? "模型已启用。" : "模型已停用。");
  };
  const makeDefault = async ({ id }: CustomModelConfig) =>
    report(await currentState().setDefaultModel(id), "已设为默认模型。");
  const test = (model: CustomModelConfig) =>
    runTest(model.id, async () =>
      report(await currentState().testModel(model), "连接成功，模型返回了有效响应。"),
    );

  return (
    <SettingsScreen title={texts.title}>
      <KeyboardAvoidingContainer style={styles.fill}>
        <ScrollView
          {...FORM_SCROLL_PROPS}
          contentContainerStyle={[settingsPage.content, styles.page]}
        >
          <Introduction source={source} />
          <RunNotice locks="模型" />
          {!isConfigured && <Notice>当前环境未配置官方模型服务。</Notice>}
          {source === "site" && <SiteAccount hasKey={hasKey} disabled={disabled} busy={busy} />}
          <View style={styles.row}>
            <View style={styles.texts}>
              <Text role="heading" aria-level={2} style={styles.title}>
                {texts.listTitle}
              </Text>
              <Text style={styles.caption}>
                {`${current.length} 个模型 · ${enabledModelsSummary(settings, source)}`}
              </Text>
            </View>
            {isPending && <ActivityIndicator aria-hidden size="small" color={colors.muted} />}
            <AppButton
              compact
              tone="secondary"
              label="刷新列表"
              disabled={disabled || (source === "site" && !hasKey)}
              busy={busy}
              onPress={refresh}
            />
          </View>
          {models.length === 0 && <Notice>{isPending ? "正在加载模型…" : texts.empty}</Notice>}
          {[...current, ...retired].map((model) => (
            <ManagedModelCard
              key={model.id}
              model={model}
              disabled={disabled}
              busy={busy}
              testing={testedId === model.id}
              configured={savedKeys[model.id] === true}
              isDefault={model.id === settings.defaultModelId}
              onToggle={(enabled) => toggle(model, enabled)}
              onDefault={() => makeDefault(model)}
              onTest={() => test(model)}
            />
          ))}
        </ScrollView>
      </KeyboardAvoidingContainer>
    </SettingsScreen>
  );
}

/** Loads the free catalog once a visit, as soon as that is possible. */
function useFirstRefresh(isPossible: boolean): void {
  const report = useReport();
  // Lives as long as the mounted page, so a later visit refreshes again.
  const hasStarted = useRef(false);
  useEffect(() => {
    // Needed because useReport returns a new function on each call, which makes the effect run
    // again after renders. Without the ref each of those runs would start another refresh.
    if (!isPossible || hasStarted.current) return;
    // Set before the request begins, so a rerun during the wait does not send a second one. A
    // failed refresh is not repeated here; the user has the refresh button.
    hasStarted.current = true;
    // report gets the outcome alone, without a success message, so a good refresh stays silent and
    // a failed one shows a toast.
    void currentState().refreshManagedModels("free").then(report);
  }, [isPossible, report]);
}

function Introduction({ source }: SourceProps) {
  const styles = useManagedModelStyles();
  const shopUrl = useAppStore((app) => app.siteShopUrl);
  const { showError } = useAppToast();
  // openURL returns a promise that rejects if the address cannot be opened, so the failure is
  // caught here and shown. An empty address does not get this far, as the button is then disabled.
  const openShop = () =>
    Linking.openURL(shopUrl).catch(() => showError("无法打开小站店铺，请稍后重试。"));
  return (
    <View style={styles.block}>
      <Text style={styles.caption}>{PAGE_TEXTS[source].caption}</Text>
      <Text style={styles.text}>{PAGE_TEXTS[source].introduction}</Text>
      {source === "site" && (
        <View style={styles.actions}>
          <AppButton
            tone="secondary"
            icon="globe"
            label="小站店铺"
            accessibilityLabel="在浏览器中打开小站店铺"
            disabled={shopUrl === ""}
            onPress={openShop}
          />
        </View>
      )}
    </View>
  );
}

function Notice({ children }: { readonly children: string }) {
  const styles = useManagedModelStyles();
  return (
    <View style={styles.card}>
      <Text style={styles.text}>{children}</Text>
    </View>
  );
}
