import { Text, View } from "react-native";
import { CATALOG_LIBRARY_TYPES } from "@/domain/catalog/kinds";
import type { MarketplaceLibraryType } from "@/domain/community/marketplace/content";
import type { MarketplaceInstallBucket } from "@/domain/community/marketplace/install";
import { dotted, isLabelKey, kindLabels, libraryLabels } from "@/ui/community/labels";
import { useMarketplaceStyles } from "@/ui/community/styles";
import { FormSelect } from "@/ui/kit/forms/select";

interface BucketCardProps {
  readonly bucket: MarketplaceInstallBucket;
  readonly value: MarketplaceLibraryType;
  readonly busy: boolean;
  readonly onChange: (type: MarketplaceLibraryType) => void;
}

/** One library that the install will create, and its work type. */
export function BucketCard({ bucket, value, busy, onChange }: BucketCardProps) {
  const styles = useMarketplaceStyles();
  const kind = kindLabels[bucket.kind];
  const types = CATALOG_LIBRARY_TYPES.filter((type) => bucket.availableLibraryTypes.includes(type));
  return (
    <View style={styles.card}>
      <Text style={styles.title}>{dotted(kind, `${bucket.entries.length} 条技能`)}</Text>
      <FormSelect
        title="作品类型"
        accessibilityLabel={`${kind}作品类型`}
        options={types.map((type) => ({ value: type, label: libraryLabels[type] }))}
        value={value}
        disabled={busy}
        onChange={(type) => isLabelKey(libraryLabels, type) && onChange(type)}
      />
    </View>
  );
}
