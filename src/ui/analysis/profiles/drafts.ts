import type { AnalysisProfile } from "@/domain/analysis/records";

export const SELECTION_MODES = {
  single: { label: "单本", hint: "每次分析 1 本" },
  multiple: { label: "多本联合", hint: "可联合分析 1–10 本" },
} as const;

export function blankProfile(): AnalysisProfile {
  return {
    id: newProfileId(),
    name: "",
    description: "",
    systemPrompt: "",
    selectionMode: "multiple",
    output: { domain: "material", kind: "plot", stageId: "pacing" },
  };
}

export function copiedProfile(profile: AnalysisProfile): AnalysisProfile {
  return { ...profile, id: newProfileId(), name: `${profile.name}副本` };
}

/** A stored preset keeps its place; a new one goes last. */
export function profilesWith(
  profiles: readonly AnalysisProfile[],
  draft: AnalysisProfile,
): readonly AnalysisProfile[] {
  const place = profiles.findIndex(({ id }) => id === draft.id);
  return place < 0 ? [...profiles, draft] : profiles.with(place, draft);
}

function newProfileId(): string {
  return `custom-${Date.now()}`;
}
