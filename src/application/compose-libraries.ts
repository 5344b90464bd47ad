/*
 * Assembles what the library screens and the library agent work with, from shared storage and
 * model access. The agent has a model session of its own but uses the common keys and usage
 * ledger.
 */
import { LibraryManagementService } from "@/agent/library/service";
import { createKilnLibraryAgentSession } from "@/agent/library/session";
import type { WebSearchPort } from "@/agent/writing/session/services";
import type { Platform } from "@/platform/platform";
import { PlatformPromptAttachments } from "@/services/import/prompt-attachments";
import type { ModelAccess } from "./compose-models";
import type { AppStorage } from "./compose-storage";

/** Builds the services of the libraries: their catalog, their contents and their agent. */
export function composeLibraries(
  platform: Platform,
  { files, projects, libraryManagement }: AppStorage,
  { keys, modelUsage }: ModelAccess,
  webSearch: WebSearchPort,
) {
  const session = createKilnLibraryAgentSession(keys, {
    platform,
    usage: modelUsage,
    attachments: new PlatformPromptAttachments(platform),
    webSearch,
  });
  // The agent and the caller get the same `libraryManagement`, so changes from either side pass
  // through one repository and its queue.
  return {
    catalog: projects.libraries,
    libraryManagement,
    libraryAgent: new LibraryManagementService(libraryManagement, session, files.now),
  };
}
