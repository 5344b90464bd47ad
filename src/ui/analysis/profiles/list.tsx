/*
 * Shows the stored analysis presets as checkbox rows and opens an editor sheet for a new, copied
 * or existing one. The caller owns the ticks: a press only reports the preset's id through
 * `onToggle`, and the new selection comes back in as a prop. The presets are read from the app
 * store, so the one piece of local state is what the editor was opened on.
 */
import { useState } from "react";
import {
  type AnalysisProfile,
  MAX_ANALYSIS_PROFILES,
  MAX_STORED_PROFILES,
} from "@/domain/analysis/records";
import { outputLabel, profileBlockReason } from "@/ui/analysis/selection";
import { AnalysisSection } from "@/ui/analysis/widgets/section";
import { SelectRow } from "@/ui/analysis/widgets/select-row";
import { useAppStore } from "@/ui/app-store";
import { AppButton } from "@/ui/kit/controls/app-button";
import { IconButton } from "@/ui/kit/controls/icon-button";
import { blankProfile, SELECTION_MODES } from "./drafts";
import { ProfileEditorSheet } from "./editor";

interface AnalysisProfilesProps {
  readonly selected: readonly string[];
  /**
   * Decides whether a preset for a single story can still be ticked: with 2 stories picked it is
   * blocked.
   */
  readonly sourceCount: number;
  readonly disabled: boolean;
  readonly onToggle: (profileId: string) => void;
}

/**
 * A draft and a stored preset both reach the editor as a full profile, so the flag has to carry
 * the difference.
 */
interface Opening {
  readonly profile: AnalysisProfile;
  readonly isNew: boolean;
}

export function AnalysisProfiles({
  selected,
  sourceCount,
  disabled,
  onToggle,
}: AnalysisProfilesProps) {
  const profiles = useAppStore((app) => app.shortAnalysisData.profiles);
  const [opening, setOpening] = useState<Opening | null>(null);
  // Also given to the editor as `onCopy`. The sheet is keyed by profile id, so a copy under
  // another id remounts it with that copy as its initial value.
  const openNew = (profile: AnalysisProfile) => setOpening({ profile, isNew: true });
  return (
    <>
      <AnalysisSection
        title="分析预设"
        meta={`已选 ${selected.length} / ${MAX_ANALYSIS_PROFILES} 个，按顺序逐个分析`}
        actions={
          <AppButton
            compact
            label="新建"
            icon="plus"
            tone="ghost"
            disabled={disabled || profiles.length >= MAX_STORED_PROFILES}
            onPress={() => openNew(blankProfile())}
          />
        }
      >
        {profiles.map((profile, index) => {
          const ticked = selected.includes(profile.id);
          // A ticked row gets no block reason, so it can still be unticked at the limit. With 6
          // presets ticked, the other rows are disabled and show the limit in place of their
          // output.
          const reason = ticked ? null : profileBlockReason(profile, selected.length, sourceCount);
          return (
            <SelectRow
              key={profile.id}
              first={index === 0}
              mode="checkbox"
              title={profile.name}
              tag={SELECTION_MODES[profile.selectionMode].label}
              meta={reason ?? `产出：${outputLabel(profile.output)}`}
              description={profile.description}
              selected={ticked}
              disabled={disabled || reason !== null}
              onPress={() => onToggle(profile.id)}
              trailing={
                <IconButton
                  icon="edit"
                  accessibilityLabel={`编辑预设「${profile.name}」`}
                  disabled={disabled}
                  onPress={() => setOpening({ profile, isNew: false })}
                />
              }
            />
          );
        })}
      </AnalysisSection>
      {opening && (
        <ProfileEditorSheet
          key={opening.profile.id}
          initial={opening.profile}
          isNew={opening.isNew}
          disabled={disabled}
          onCopy={openNew}
          onClose={() => setOpening(null)}
        />
      )}
    </>
  );
}
