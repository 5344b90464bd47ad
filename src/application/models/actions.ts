/*
 * Implements what the app does with models: changing settings and keys, choosing a model, and
 * asking a provider. Changes run through the gate as "model-change": the service is awaited first,
 * then the store takes the result, and the conversation is saved where its model may have moved.
 * Connection tests and listings only check whether such a change is blocked, and return their
 * failures. Choosing a model is left to `createModelSelection`, which is given no gate.
 */
import { isBlocked } from "@/application/busy-flags";
import type { WorkspaceGate } from "@/application/gate";
import { BUSY, failed, type Outcome } from "@/application/outcome";
import type { ConversationPersistence } from "@/application/saving/conversation-persistence";
import type { QuillmereService } from "@/application/service";
import type { StoreAccess } from "@/application/state";
import { withAvailableSelectedModel } from "@/domain/conversation/sessions";
import { toAppError } from "@/domain/core/app-error";
import type { RemoteModel, RemoteModelsRequest } from "@/domain/models/remote-list";
import {
  type CustomModelConfig,
  type ModelSettings,
  selectAvailableModelId,
} from "@/domain/models/settings";
import type { ModelBatchEntry } from "@/domain/models/settings-changes";
import { createModelSelection } from "./selection";
import type { ModelState } from "./state";

/** None of these rejects. A failed change is also in `lastError`; a failed test or listing is not. */
export interface ModelActions {
  createModelConfigId(): string;
  saveModel(
    config: CustomModelConfig,
    apiKey?: string,
    batch?: readonly ModelBatchEntry[],
  ): Promise<Outcome>;
  deleteModel(configId: string): Promise<Outcome>;
  setDefaultModel(configId: string): Promise<Outcome>;
  deleteApiKey(configId: string): Promise<Outcome>;
  /** Chooses the model of the open conversation; possible during a run too. */
  selectModel(configId: string): Promise<Outcome>;
  testModel(config: CustomModelConfig, apiKey?: string): Promise<Outcome>;
  listRemoteModels(
    request: RemoteModelsRequest,
    apiKey?: string,
  ): Promise<Outcome<readonly RemoteModel[]>>;
}

interface ModelActionsOptions {
  readonly store: StoreAccess;
  readonly gate: WorkspaceGate;
  readonly service: Pick<QuillmereService, "models">;
  readonly conversations: ConversationPersistence;
  createId(): string;
  now(): string;
}

export function createModelActions({
  store,
  gate,
  service: { models },
  conversations,
  createId,
  now,
}: ModelActionsOptions): ModelActions {
  const { get, set } = store;
  const change = (task: () => Promise<void>) => gate.run("model-change", task);

  /** Shows the changed models, and saves the conversation with one that it can still use. */
  function applyModels(
    modelSettings: ModelSettings,
    credentialConfiguredByModelId: ModelState["credentialConfiguredByModelId"],
  ): Promise<void> {
    // Read now and not before the service was awaited, so what changed in the conversation
    // meanwhile is kept.
    const { conversation } = get();
    const selectedModelId = selectAvailableModelId(modelSettings, conversation.selectedModelId);
    set({
      modelSettings,
      credentialConfiguredByModelId,
      conversation: { ...conversation, selectedModelId, updatedAt: now() },
    });
    // Comes after `set`, as the call is handed no conversation. Its promise is returned, so the
    // change isn't over until the write is, and a failed write fails the change.
    return conversations.persistConversationNow();
  }

  /** A request can take minutes and changes nothing, so it does not hold the gate. */
  async function askProvider<T>(request: () => Promise<T>): Promise<Outcome<T>> {
    // Checked once, before the request. A run or change that begins later doesn't end it, and
    // several requests may be under way together.
    if (isBlocked(get(), "model-change")) return BUSY;
    try {
      return { status: "done", value: await request() };
    } catch (failure) {
      return failed(toAppError(failure));
    }
  }

  return {
    createModelConfigId: createId,

    saveModel: (config, apiKey, batch) =>
      change(async () => {
        const saved = await models.save(get().modelSettings, config, apiKey, batch);
        // The flags are merged, so other models keep theirs: with `{ a: true }`, saving `b` with a
        // key gives `{ a: true, b: true }`. `credentials`, when the service returns it, replaces
        // the single flag for `config.id`.
        await applyModels(saved.modelSettings, {
          ...get().credentialConfiguredByModelId,
          ...(saved.credentials ?? { [config.id]: saved.credentialConfigured }),
        });
      }),

    deleteModel: (configId) =>
      change(async () => {
        const modelSettings = await models.delete(get().modelSettings, configId);
        // Copies every flag except that of the deleted model, and leaves the object in the store
        // untouched.
        const { [configId]: _deleted, ...credentials } = get().credentialConfiguredByModelId;
        await applyModels(modelSettings, credentials);
      }),

    setDefaultModel: (configId) =>
      change(async () => {
        const modelSettings = await models.setDefault(get().modelSettings, configId);
        const before = get().conversation;
        const conversation = withAvailableSelectedModel(before, modelSettings, now());
        set({ modelSettings, conversation });
        // Compared by identity: if the same object comes back, the conversation has nothing new to
        // store and the write is skipped.
        if (conversation !== before) await conversations.persistConversationNow();
      }),

    deleteApiKey: (configId) =>
      change(async () => {
        await models.deleteApiKey(configId);
        // Only the flag changes. The model stays in the settings and may remain selected, so the
        // conversation needs no save.
        set({
          credentialConfiguredByModelId: {
            ...get().credentialConfiguredByModelId,
            [configId]: false,
          },
        });
      }),

    selectModel: createModelSelection({ store, conversations, now }),

    testModel: (config, apiKey) =>
      askProvider(() => {
        // Runs inside the request, so a test that is refused as busy leaves the earlier error in
        // place.
        set({ lastError: null });
        return models.test(config, apiKey);
      }),

    // Unlike a test, a listing doesn't clear `lastError`.
    listRemoteModels: (request, apiKey) => askProvider(() => models.listRemote(request, apiKey)),
  };
}
