/*
 * Offers the remote and the local side as two equal buttons and passes the chosen side to
 * `resolve`. What gets settled is up to the caller; `title` affects the wording alone.
 */
import { View } from "react-native";
import type { SyncAdoption } from "@/domain/sync/requests";
import { AppButton } from "@/ui/kit/controls/app-button";
import { useSyncStyles } from "./styles";

interface SyncAdoptionButtonsProps {
  /** The item concerned. Without it the buttons settle all unfinished items. */
  readonly title?: string;
  readonly pending: boolean;
  readonly resolve: (side: SyncAdoption["side"]) => void;
}

/**
 * The order here is the order on screen. `as const` keeps each side a literal type, which
 * `resolve` requires.
 */
const SIDES = [
  { side: "remote", one: "采用远端", all: "全部采用远端" },
  { side: "local", one: "采用本地", all: "全部采用本地" },
] as const;

/** Takes one side where the two collide. */
export function SyncAdoptionButtons({ title, pending, resolve }: SyncAdoptionButtonsProps) {
  const styles = useSyncStyles();
  return (
    <View style={styles.row}>
      {SIDES.map(({ side, one, all }) => (
        <AppButton
          key={side}
          label={title === undefined ? all : one}
          accessibilityLabel={title === undefined ? all : `${title}：${one}`}
          tone="secondary"
          disabled={pending}
          style={FILL_ROW}
          onPress={() => resolve(side)}
        />
      ))}
    </View>
  );
}

/**
 * Both buttons grow by the same share to fill the row.
 */
const FILL_ROW = { flexGrow: 1 } as const;
