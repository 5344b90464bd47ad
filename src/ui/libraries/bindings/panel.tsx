/*
 * Holds the unsaved choice of libraries and offers to save it or to reload. The stored bindings
 * are brought into canonical form and, with their revision, make up the base that a draft belongs
 * to. The browser shows the draft while its base still matches and reports each toggle, which
 * produces the next draft. Saving passes the draft upwards with the revision it was built on.
 */
import { useState } from "react";
import { StyleSheet, Text, View } from "react-native";
import type { SaveResourceBindingsRequest } from "@/domain/agent/state-port";
import type { AgentResourceLibraryBinding } from "@/domain/catalog/resource-bindings";
import type { AgentResourceDescriptorResult } from "@/domain/catalog/resource-descriptors";
import { AppButton } from "@/ui/kit/controls/app-button";
import { useUnsavedText } from "@/ui/kit/modals/unsaved-text";
import { spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";
import { AgentResourceLibraryBrowser } from "./browser";
import { ResourceDiagnostics } from "./diagnostics";
import {
  type AgentResourceLibraryOption,
  bindingsSignature,
  canonicalBindings,
  groupAgentResourceLibraries,
  toggleAgentResourceLibraryBinding,
} from "./rules";

interface AgentResourceBindingsPanelProps {
  readonly availableLibraries: readonly AgentResourceLibraryOption[];
  /**
   * Its items supply the entries for the rows; the whole result is also spread into the
   * diagnostics below them.
   */
  readonly descriptors: AgentResourceDescriptorResult;
  /** The stored bindings, and their revision. */
  readonly selectedBindings: readonly AgentResourceLibraryBinding[];
  /**
   * Goes back as `expectedRevision` on save, to tell which stored state the draft started from.
   */
  readonly revision: number;
  /**
   * Locks the rows and disables reloading, so the draft can't change during a save.
   */
  readonly saving: boolean;
  readonly onReload: () => void;
  readonly onSave: (request: Omit<SaveResourceBindingsRequest, "projectId">) => void;
}

/** A draft of a work's bindings, which is dropped when the stored ones change. */
export function AgentResourceBindingsPanel({
  availableLibraries,
  descriptors,
  selectedBindings,
  revision,
  saving,
  onReload,
  onSave,
}: AgentResourceBindingsPanelProps) {
  const styles = useStyles();
  const stored = canonicalBindings(selectedBindings);
  const storedSignature = bindingsSignature(stored);
  // Changes with the revision as well as with the content, so a new revision drops the draft even
  // if the same libraries are bound.
  const base = `${revision}:${storedSignature}`;
  // The initial value counts on the first render only; later changes of the props are dealt with
  // by the comparison of bases below.
  const [draft, setDraft] = useState({ base, bindings: stored });
  // An outdated draft is passed over without an effect to reset it. If a is stored at revision 3
  // and b gets ticked, the draft has base "3:material:a"; once the props bring revision 4, the
  // bases differ and the stored list shows. The next toggle overwrites the old draft.
  const bindings = draft.base === base ? draft.bindings : stored;
  // Compares content, not history: ticking a library and unticking it again leaves nothing to
  // save.
  const dirty = bindingsSignature(bindings) !== storedSignature;
  useUnsavedText(dirty);
  return (
    <>
      <AgentResourceLibraryBrowser
        groups={groupAgentResourceLibraries(descriptors.items, bindings, availableLibraries)}
        selectedBindings={bindings}
        locked={saving}
        onToggle={(binding) =>
          setDraft({ base, bindings: toggleAgentResourceLibraryBinding(bindings, binding) })
        }
      >
        <ResourceDiagnostics {...descriptors} />
      </AgentResourceLibraryBrowser>
      <View style={styles.footer}>
        <Text aria-live="polite" style={styles.status}>
          {`已选 ${bindings.length} 个库 · ${dirty ? "有未保存的变更" : "绑定已同步"}`}
        </Text>
        <View style={styles.actions}>
          <AppButton
            compact
            tone="secondary"
            label="重新加载"
            disabled={saving}
            onPress={onReload}
          />
          <AppButton
            compact
            label="保存绑定"
            disabled={!dirty}
            loading={saving}
            onPress={() => onSave({ bindings, expectedRevision: revision })}
          />
        </View>
      </View>
    </>
  );
}

const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    footer: {
      gap: spacing.sm,
      paddingHorizontal: spacing.lg,
      paddingVertical: spacing.md,
      borderTopWidth: StyleSheet.hairlineWidth,
      borderTopColor: colors.borderSoft,
    },
    status: { ...typography.caption, color: colors.muted },
    actions: { flexDirection: "row", justifyContent: "flex-end", gap: spacing.sm },
  }),
);
