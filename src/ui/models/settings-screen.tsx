/*
 * Switches one page between the list of the user's own models and an editor, depending on whether
 * a model is being edited. Both views sit in the same scroll container, and a separate dialog for
 * a model's limits can open on top. Saves run through the model commands, whose result decides
 * whether the editor or dialog closes.
 */
import { useState } from "react";
import { ScrollView, StyleSheet } from "react-native";
import { isBlocked } from "@/application/busy-flags";
import { MODEL_PROVIDER_OPTIONS } from "@/domain/models/providers";
import type { CustomModelConfig } from "@/domain/models/settings";
import { useAppStore } from "@/ui/app-store";
import { KeyboardAvoidingContainer } from "@/ui/kit/keyboard/avoiding-container";
import { FORM_SCROLL_PROPS } from "@/ui/kit/keyboard/form-scroll-props";
import { settingsPage } from "@/ui/settings/page";
import { RunNotice } from "@/ui/settings/run-notice";
import { SettingsScreen } from "@/ui/settings/screen";
import { customModels } from "./custom-models";
import { builtinProviderSets, collectUserProviderIds } from "./editor/custom-providers";
import { ModelEditor } from "./editor/editor";
import { ModelAdvancedConfigDialog } from "./limits/dialog";
import { ModelList } from "./list/list";
import { useModelCommands } from "./use-model-commands";

/**
 * Computed once on load, since the options are constant.
 */
const BUILT_IN_PROVIDERS = builtinProviderSets(MODEL_PROVIDER_OPTIONS).values;

/** The author's own models: their list, or in its place the editor for one of them. */
export function ModelSettingsScreen() {
  const models = customModels(useAppStore((app) => app.modelSettings));
  const savedKeys = useAppStore((app) => app.credentialConfiguredByModelId);
  // Blocks the editor's actions and marks the limits dialog as busy while model changes are
  // locked.
  const disabled = useAppStore((app) => isBlocked(app, "model-change"));
  const listRemoteModels = useAppStore((app) => app.listRemoteModels);
  const commands = useModelCommands();
  // Keeps the whole model, not just its id, because a new one is not in the store until it is
  // saved. The editor's isNew rests on that: an id absent from models is new.
  const [edited, setEdited] = useState<CustomModelConfig | null>(null);
  // An id suffices here, since limits are edited for models that are already listed.
  const [advancedId, setAdvancedId] = useState<string | null>(null);
  // Looked up on each render, so the dialog gets the current model and disappears if that model is
  // removed.
  const advanced = models.find(({ id }) => id === advancedId);
  const providers = models.map(({ provider }) => provider);

  return (
    <SettingsScreen title="自定义模型配置">
      <KeyboardAvoidingContainer style={styles.fill}>
        <ScrollView
          key={edited?.id} // the list and each editor start afresh, at the top
          {...FORM_SCROLL_PROPS}
          contentContainerStyle={settingsPage.content}
        >
          <RunNotice locks="模型配置" />
          {edited === null ? (
            <ModelList models={models} onEdit={setEdited} onEditLimits={setAdvancedId} />
          ) : (
            <ModelEditor
              model={edited}
              isNew={!models.some(({ id }) => id === edited.id)}
              credentialConfigured={savedKeys[edited.id] === true}
              disabled={disabled}
              knownUserProviders={collectUserProviderIds(providers, BUILT_IN_PROVIDERS)}
              onCancel={() => setEdited(null)}
              onDeleteKey={() => void commands.deleteKey(edited)}
              onListRemoteModels={listRemoteModels}
              onTest={commands.test}
              onSave={async (config, apiKey, batch) => {
                // Returns to the list only after a successful save; otherwise the editor stays
                // open with its input.
                if (await commands.save(config, apiKey, batch)) setEdited(null);
              }}
            />
          )}
        </ScrollView>
      </KeyboardAvoidingContainer>
      {advanced && (
        <ModelAdvancedConfigDialog
          key={advanced.id}
          model={advanced}
          busy={disabled}
          onClose={() => setAdvancedId(null)}
          onSave={async (limits) => {
            // Same rule as for the editor: the dialog stays open if the limits were not saved.
            if (await commands.saveLimits(advanced.id, limits)) setAdvancedId(null);
          }}
        />
      )}
    </SettingsScreen>
  );
}

const styles = StyleSheet.create({ fill: { flex: 1 } });
