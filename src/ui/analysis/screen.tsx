/*
 * Puts the analysis screen together: a setup tab for choosing stories and presets and running
 * them, a results tab, and a sheet for one opened result. The selection, the model choice and the
 * run controls come from `useAnalysisSetup` and go down as props, while stored data and run
 * progress are read from the app store. A load is started on entry, and until it has succeeded a
 * notice stands in for the content of both tabs.
 */
import { useIsFocused } from "expo-router";
import { useEffect, useRef, useState } from "react";
import { ScrollView } from "react-native";
import { SafeAreaView } from "react-native-safe-area-context";
import { isAnalysisBlocked, isAnalysisBusy } from "@/application/busy-flags";
import { useAppStore } from "@/ui/app-store";
import { AppButton } from "@/ui/kit/controls/app-button";
import { IconButton } from "@/ui/kit/controls/icon-button";
import { ScreenHeader } from "@/ui/kit/controls/screen-header";
import { KeyboardAvoidingContainer } from "@/ui/kit/keyboard/avoiding-container";
import { useReturnedFocus } from "@/ui/kit/modals/use-returned-focus";
import { useErrorToast } from "@/ui/kit/toasts/use-error-toast";
import { useGoBack } from "@/ui/settings/screen";
import { UnreadableRecord } from "@/ui/settings/unreadable-record";
import { AnalysisProfiles } from "./profiles/list";
import { AnalysisResultList } from "./results/list";
import { AnalysisResultSheet } from "./results/sheet";
import { AnalysisRunBar } from "./run/bar";
import { AnalysisProgress } from "./run/progress";
import { AnalysisSources } from "./sources/list";
import { useAnalysisStyles } from "./styles";
import { type AnalysisTab, AnalysisTabs } from "./tabs";
import { useAnalysisSetup } from "./use-setup";
import { AnalysisEmpty, AnalysisSection } from "./widgets/section";

/** Leaving it does not stop a run: its progress is in the store. */
export function ShortAnalysisScreen() {
  const styles = useAnalysisStyles();
  const goBack = useGoBack("/");
  const loaded = useAppStore((app) => app.shortAnalysisLoaded);
  // One flag for the lists, the run bar and the result sheet, so they lock and unlock together.
  const disabled = useAppStore((app) => isAnalysisBusy(app) || isAnalysisBlocked(app));
  // Called here, above the scroll view, because a change of tab remounts that view through its
  // key; what this hook holds outlasts the change.
  const setup = useAnalysisSetup();
  const [tab, setTab] = useState<AnalysisTab>("setup");
  // An id and not the record, so the sheet reads the record as it now stands in the store.
  const [openResultId, setOpenResultId] = useState<string | null>(null);
  const page = useRef<ScrollView>(null);
  useLoadOnEntry();
  useErrorToast(useAppStore((app) => app.shortAnalysisError));
  useReturnedFocus(!useIsFocused());

  // Serves the run bar with all the ticked presets and a retry with a single id. Progress is the
  // first section of the setup tab, so scrolling to the top brings the tasks into view after a
  // press further down.
  function start(ids: readonly string[]) {
    page.current?.scrollTo({ y: 0, animated: true });
    void setup.start(ids);
  }

  // The hint doubles as the permission to start: null means ready, so a reason and a usable start
  // button are not shown together.
  const { sourceIds, profileIds, hint } = setup;
  // Shared by the setup sections and the run bar below them, so the bar appears neither before the
  // load nor on the results tab.
  const showsSetup = loaded && tab === "setup";
  return (
    <SafeAreaView style={styles.screen}>
      <KeyboardAvoidingContainer style={styles.fill}>
        <ScreenHeader
          title="短篇拆书"
          subtitle="拆解剧情、人物与文风，确认后入库"
          leading={
            <IconButton icon="chevron-left" accessibilityLabel="返回工作区" onPress={goBack} />
          }
        />
        <AnalysisTabs current={tab} onChange={setTab} />
        <ScrollView
          key={tab} // each tab begins at its top
          ref={page}
          tabIndex={0} // during a run it holds no control by which a keyboard could scroll it
          keyboardShouldPersistTaps="handled"
          contentContainerStyle={styles.page}
        >
          {!loaded && <LoadNotice />}
          {showsSetup && (
            <>
              <AnalysisProgress
                disabled={disabled}
                onRetry={(profileId) => start([profileId])}
                onShowResults={() => setTab("results")}
              />
              <AnalysisSources
                selected={sourceIds}
                limit={setup.sourceLimit}
                disabled={disabled}
                onToggle={setup.toggleSource}
                onRemoved={setup.dropSource}
              />
              <AnalysisProfiles
                selected={profileIds}
                sourceCount={sourceIds.length}
                disabled={disabled}
                onToggle={setup.toggleProfile}
              />
            </>
          )}
          {loaded && tab === "results" && <AnalysisResultList onOpen={setOpenResultId} />}
        </ScrollView>
        {showsSetup && (
          <AnalysisRunBar
            choice={setup.choice}
            summary={`已选 ${sourceIds.length} 本短篇 · ${profileIds.length} 个预设，按预设逐个独立分析`}
            hint={hint}
            canStart={hint === null}
            running={setup.running}
            stopping={setup.stopping}
            disabled={disabled}
            onChoose={setup.setChoice}
            onStart={() => start(profileIds)}
            onStop={setup.stop}
          />
        )}
      </KeyboardAvoidingContainer>
      {openResultId !== null && (
        <AnalysisResultSheet
          key={openResultId}
          recordId={openResultId}
          disabled={disabled}
          onClose={() => setOpenResultId(null)}
        />
      )}
    </SafeAreaView>
  );
}

/**
 * Either a loading text or, after a failure, a button to load again together with the panel for an
 * unreadable record, which triggers the same load once the record is set aside.
 */
function LoadNotice() {
  const load = useAppStore((app) => app.shortAnalysisActions.load);
  // An error alone is not enough: while a new load is under way an earlier error may still be in
  // the store, and the busy check brings back the loading text and hides the retry button.
  const failed = useAppStore((app) => app.shortAnalysisError !== null && !isAnalysisBusy(app));
  return (
    <>
      <AnalysisSection title="拆书资料">
        <AnalysisEmpty text={failed ? "拆书资料读取失败，请重试。" : "正在读取导入的短篇与预设…"}>
          {failed && <AppButton label="重新加载" tone="secondary" onPress={() => void load()} />}
        </AnalysisEmpty>
      </AnalysisSection>
      {failed && <UnreadableRecord record="analysis" onSetAside={() => void load()} />}
    </>
  );
}

/** Waits for a run or a sync, which would refuse the load. A failed load is the author's to repeat. */
function useLoadOnEntry(): void {
  const load = useAppStore((app) => app.shortAnalysisActions.load);
  // The effect runs when this value changes, not on each render. A failed load that leaves it true
  // is therefore not repeated in a loop, while a load held back by a block starts as soon as the
  // block ends.
  const due = useAppStore((app) => !app.shortAnalysisLoaded && !isAnalysisBlocked(app));
  useEffect(() => {
    if (due) void load();
  }, [due, load]);
}
