import type { CatalogLibrarySnapshot } from "@/domain/catalog/registrations";
import type { MarketplaceContentType } from "@/domain/community/marketplace/content";
import type { MarketplacePublishSource } from "@/domain/community/marketplace/publish-draft";
import { ownSkillLibraries } from "@/ui/community/marketplace/own-libraries";

interface LocalSource {
  readonly key: string;
  readonly label: string;
  readonly selection: MarketplacePublishSource;
}

/** What the author can share as this type of content. */
export function localSources(
  catalog: CatalogLibrarySnapshot | null,
  contentType: MarketplaceContentType,
): LocalSource[] {
  switch (contentType) {
    case "skill":
      return ownSkillLibraries(catalog).flatMap((library) =>
        library.entries.map((entry) => ({
          key: `${library.id}/${entry.id}`,
          label: `${library.title} / ${entry.title}`,
          selection: { contentType, libraryId: library.id, entryId: entry.id },
        })),
      );
    case "library":
      return ownSkillLibraries(catalog).map(({ id, title }) => ({
        key: id,
        label: title,
        selection: { contentType, libraryId: id },
      }));
    case "group":
      return (catalog?.skillGroups ?? []).map(({ id, title }) => ({
        key: id,
        label: title,
        selection: { contentType, groupId: id },
      }));
  }
}
