/*
 * Lists the two built-in managers, for skills and for materials, each with a settings button and a
 * switch. The settings come from `useManagerSettings`, and a switch writes them back through its
 * `save`. Until settings are present, one button takes the place of the cards and either shows the
 * loading or starts it again.
 */
import { useState } from "react";
import { Text, View } from "react-native";
import type { CatalogDomain } from "@/domain/catalog/kinds";
import { AppButton } from "@/ui/kit/controls/app-button";
import { TeamEnableToggle } from "./enable-toggle";
import { TeamHeading } from "./heading";
import { useTeamStyles } from "./styles";
import { useManagerSettings } from "./use-manager-settings";

export const MANAGER_TITLES = { skill: "技能管理", material: "素材管理" } as const;

/**
 * The order here is the order of the cards; `domain` is also the key into the settings and the
 * titles.
 */
const MANAGERS = [
  { domain: "skill", library: "技能库" },
  { domain: "material", library: "素材库" },
] as const;

interface BuiltinTeamListProps {
  readonly busy: boolean;
  readonly onConfigure: (domain: CatalogDomain) => void;
}

export function BuiltinTeamList({ busy, onConfigure }: BuiltinTeamListProps) {
  const styles = useTeamStyles();
  const { settings, pending, reload, save } = useManagerSettings();
  // Only the card being saved shows a spinner, while `pending` blocks the controls of both.
  const [savingDomain, setSavingDomain] = useState<CatalogDomain | null>(null);

  async function setEnabled(domain: CatalogDomain, enabled: boolean): Promise<void> {
    // Without loaded settings there is nothing to copy the change into.
    if (settings === null) return;
    setSavingDomain(domain);
    // `save` takes the whole settings object, so both levels are copied: the other manager and the
    // remaining fields of this one keep their values, and only `enabled` changes.
    await save(
      { ...settings, [domain]: { ...settings[domain], enabled } },
      MANAGER_TITLES[domain] + (enabled ? "已启用。" : "已停用。"),
    );
    // Runs after the awaited save, so the spinner lasts as long as the save does.
    setSavingDomain(null);
  }

  return (
    <View style={styles.section}>
      <View>
        <TeamHeading title="内置管理成员" />
        <Text style={styles.text}>管理作品绑定的技能库与素材库，可单独启停。</Text>
      </View>
      {settings ? (
        MANAGERS.map(({ domain, library }) => (
          <View key={domain} style={[styles.card, settings[domain].enabled && styles.cardEnabled]}>
            <View style={styles.cardBody}>
              <Text style={styles.heading}>{MANAGER_TITLES[domain]}</Text>
              <Text style={styles.text}>{`管理当前作品绑定的${library}`}</Text>
            </View>
            <View style={styles.cardFooter}>
              <AppButton
                label="委派设置"
                icon="edit"
                tone="ghost"
                accessibilityLabel={`配置${MANAGER_TITLES[domain]}`}
                busy={busy || pending}
                onPress={() => onConfigure(domain)}
              />
              <TeamEnableToggle
                label={`${MANAGER_TITLES[domain]}启用状态`}
                value={settings[domain].enabled}
                busy={busy || pending}
                loading={savingDomain === domain}
                onChange={(enabled) => void setEnabled(domain, enabled)}
              />
            </View>
          </View>
        ))
      ) : (
        <AppButton
          label={pending ? "正在加载管理成员" : "重新加载管理成员"}
          tone="secondary"
          loading={pending}
          loadingPlacement="leading"
          busy={busy}
          onPress={reload}
        />
      )}
    </View>
  );
}
