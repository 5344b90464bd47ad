/*
 * Turns the manifests of works, and for novels their indexes too, into registry summaries in the
 * order given. The injected builders do the conversion. One that throws costs only its own work:
 * the work is left out, and the reason joins the caller's `warnings` array.
 */
import type { BookProjectManifest } from "@/domain/books/manifest";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import type { LongProjectManifest } from "@/domain/novels/long-manifest";
import type {
  CatalogProjectSummary,
  LongProjectSummary,
} from "@/domain/workspace/project-summaries";
import { withReason } from "@/storage/files/with-reason";

export interface StoredNovel {
  readonly manifest: LongProjectManifest;
  readonly index: LongWorkspaceIndex;
}

export interface SummaryBuilders {
  createCatalogSummary(manifest: BookProjectManifest): CatalogProjectSummary;
  createLongSummary(manifest: LongProjectManifest, index: LongWorkspaceIndex): LongProjectSummary;
}

/** Builds the registry entries of works. Those of books are cached, weakly keyed by the manifest. */
export class ProjectSummaries {
  private readonly builders: SummaryBuilders;
  private readonly books = new WeakMap<BookProjectManifest, CatalogProjectSummary>();

  constructor(builders: SummaryBuilders) {
    this.builders = builders;
  }

  /** Skips, with a warning, a work whose summary is invalid. */
  ofBooks(
    manifests: readonly BookProjectManifest[],
    warnings: string[],
  ): readonly CatalogProjectSummary[] {
    // `flatMap` keeps a summary as one entry and drops the empty array that stands for a failure:
    // three manifests with an invalid second one give two summaries and one warning.
    return manifests.flatMap((manifest) =>
      skipWithWarning(`作品 ${manifest.id} 无法写入注册表`, warnings, () => this.ofBook(manifest)),
    );
  }

  ofNovels(novels: readonly StoredNovel[], warnings: string[]): readonly LongProjectSummary[] {
    return novels.flatMap((novel) =>
      skipWithWarning(`长篇作品 ${novel.manifest.id} 无法写入注册表`, warnings, () =>
        this.builders.createLongSummary(novel.manifest, novel.index),
      ),
    );
  }

  private ofBook(manifest: BookProjectManifest): CatalogProjectSummary {
    const known = this.books.get(manifest);
    if (known) return known;
    const summary = this.builders.createCatalogSummary(manifest);
    // Reached only if the builder didn't throw, so an invalid manifest is tried again, and warned
    // about again, at the next call.
    this.books.set(manifest, summary);
    return summary;
  }
}

function skipWithWarning<T>(warning: string, warnings: string[], summarize: () => T): T | [] {
  try {
    return summarize();
  } catch (failure) {
    warnings.push(withReason(warning, failure));
    return [];
  }
}
