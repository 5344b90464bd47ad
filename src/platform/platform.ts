/**
 * What Quillmere needs of the device it runs on. A phone, a browser and the memory of a test each
 * fulfil it; nothing else in the app knows which of them it is on.
 */
export interface Platform {
  /**
   * Takes this device's files and secrets for this running app alone, and says whether it got them.
   * Two browser tabs would be two writers on one novel, so nothing opens before this is true.
   */
  claimWorkspace(): Promise<boolean>;
  readonly files: DeviceFiles;
  readonly binaryFiles: BinaryFiles;
  readonly pickers: Pickers;
  readonly sharing: Sharing;
  readonly notes: InstantNotes;
  readonly secrets: SecretStore;
  readonly fetch: HttpFetch;
  readonly random: Random;
  readonly digests: Digests;
  readonly pdfExtractor: PdfExtractor;
  readonly clock: Clock;
  readonly clipboard: Clipboard;
  readonly lifecycle: AppLifecycle;
  readonly configuration: AppConfiguration;
  /** Absent where nothing can keep a run alive in the background. */
  readonly backgroundExecution?: BackgroundExecution;
}

/**
 * Texts in folders below the app's own documents folder.
 *
 * A path is plain names joined by "/", never escaped, never with an empty, "." or ".." name; the
 * documents folder itself is "". Whatever puts something at a path makes the folders above it.
 */
export interface DeviceFiles {
  /** What is at the path, or null. Never opens the file. */
  entry(path: string): Promise<FileEntry | FolderEntry | null>;
  /** The direct children of a folder; fails when there is no folder at the path. */
  list(folder: string): Promise<readonly ListedEntry[]>;
  /**
   * The text as it was written, unit for unit, in a browser and in memory. A phone keeps UTF-8,
   * which cannot hold lone surrogates: read the text back to be sure.
   */
  readText(file: string): Promise<string>;
  /** Replaces the whole text. The phone empties the file first: only `move` replaces safely there. */
  writeText(file: string, text: string): Promise<void>;
  /**
   * Puts what was written to these files, or to all files in these folders, where a power cut can't
   * reach it. Without this, a phone may show an empty text or zero bytes after one, also where the
   * file was moved since. One call for many files costs far less than one for each.
   *
   * A power cut can also take back what was moved or deleted in the last minute, the latest first.
   * Flushing a file after its move secures that move and everything before it.
   */
  flush(paths: readonly string[]): Promise<void>;
  createFolder(folder: string): Promise<void>;
  /**
   * Moves a file, or a folder with all that is in it, in one step that a crash cannot split. A file
   * replaces a file; anything else at the target is an error. Nobody sees it half done.
   */
  move(from: string, to: string): Promise<void>;
  /** Removes a file, or a folder with all that is in it; nothing at the path is no error. */
  delete(path: string): Promise<void>;
}

export interface FolderEntry {
  readonly kind: "folder";
}

export interface FileEntry {
  readonly kind: "file";
  /** In the device's own units, for telling versions apart; null where the device keeps none. */
  readonly size: number | null;
  readonly modifiedAt: number | null;
}

export interface ListedEntry {
  readonly name: string;
  readonly kind: "file" | "folder";
}

/**
 * Files of bytes among the texts of `DeviceFiles`, which lists, moves and deletes them like any
 * other file but cannot read them. Reading a missing file fails.
 */
export interface BinaryFiles {
  readBytes(file: string): Promise<Uint8Array<ArrayBuffer>>;
  /** On one line. */
  readBase64(file: string): Promise<string>;
  /** As with a text, only a flush and a move replace a file safely. */
  writeBytes(file: string, bytes: Uint8Array): Promise<void>;
  /** An address from which an `Image` draws the file. It need not be released. */
  imageUri(file: string, mediaType: string): Promise<string>;
}

/** The device's dialogs for choosing files. They always settle: empty when the author cancels. */
export interface Pickers {
  /** Files of any type. */
  pickDocuments(): Promise<readonly PickedFile[]>;
  /** One file, or null. Not every picker keeps to the media types. */
  pickFile(mediaTypes: readonly string[]): Promise<PickedFile | null>;
  /** Not every picker keeps to the limit. */
  pickImages(limit: number): Promise<readonly PickedImage[]>;
}

export interface PickedFile {
  readonly name: string;
  /** In bytes; null where the device doesn't tell. */
  readonly size: number | null;
  bytes(): Promise<Uint8Array>;
}

export interface PickedImage {
  readonly name: string | null;
  readonly size: number | null;
  /** In pixels, of the picture turned upright; below 1 when it can't be measured. */
  readonly width: number;
  readonly height: number;
  /** The picture upright, resized and without its metadata, as a JPEG on white. */
  encode(encoding: ImageEncoding): Promise<EncodedImage>;
  /** Deletes the picker's copy of the picture, on a device that makes one. */
  discard?(): void;
}

export interface ImageEncoding {
  readonly width: number;
  readonly height: number;
  /** From 0 to 1. */
  readonly quality: number;
}

/** A JPEG. */
export interface EncodedImage {
  readonly width: number;
  readonly height: number;
  readonly bytes: Uint8Array<ArrayBuffer>;
}

/** Hands a file out of the app: a phone opens its share sheet, a browser downloads it. */
export interface Sharing {
  isAvailable(): Promise<boolean>;
  /**
   * Doesn't tell whether the author chose a receiver. As one may read the file later, a phone keeps
   * it in its cache folder, until the system clears that or a file is shared a day later.
   */
  shareFile(file: SharedFile): Promise<void>;
}

export interface SharedFile {
  /** A plain name of at most 255 bytes of UTF-8. */
  readonly name: string;
  readonly bytes: Uint8Array<ArrayBuffer>;
  readonly mediaType: string;
  /** The uniform type identifier, for example "public.zip-archive". */
  readonly typeIdentifier: string;
  readonly dialogTitle: string;
  /** Names the folder in which a phone keeps the file. */
  readonly temporaryFolderPrefix: string;
}

/**
 * A few texts written synchronously, so they survive a kill right after the call. A power cut may
 * lose the latest writes or leave half a text, and a write fails on a full disk: a note only
 * bridges the time until a file is written. It is not encrypted and must never hold a
 * secret. A name has letters and "-" only.
 */
export interface InstantNotes {
  read(name: string): string | null;
  write(name: string, text: string): void;
  delete(name: string): void;
}

/**
 * Keys and passwords, encrypted at rest and bound to this device. A name has letters, digits, ".",
 * "_" and "-" only.
 */
export interface SecretStore {
  get(name: string): Promise<string | null>;
  set(name: string, secret: string): Promise<void>;
  delete(name: string): Promise<void>;
}

/**
 * One HTTP exchange, without cookies and without a cache. It fails when there is no answer or when
 * it is aborted; the request's signal tells which.
 */
export type HttpFetch = (url: string, request?: HttpRequest) => Promise<HttpResponse>;

export interface HttpRequest {
  readonly method?: string;
  readonly headers?: Readonly<Record<string, string>>;
  readonly body?: string | Uint8Array<ArrayBuffer>;
  readonly signal?: AbortSignal;
  /**
   * Redirects are never followed here, since a key would travel along: "manual" hands the answer
   * back with its "location", "error", the default, fails.
   */
  readonly redirect?: "manual" | "error";
  /**
   * For a write that must not be applied twice. Without it, a phone sends a request again when a
   * reused connection breaks before the answer.
   */
  readonly sendOnce?: boolean;
}

export interface HttpResponse {
  readonly status: number;
  readonly statusText: string;
  readonly headers: Headers;
  /** Comes as the other side sends it. When it breaks off or is aborted, reading it fails. */
  readonly body: ReadableStream<Uint8Array> | null;
}

export interface Random {
  uuid(): string;
  /** Fit for keys. */
  bytes(count: number): Uint8Array;
}

/** Hashes natively: in script, a large novel's index takes seconds on a phone. */
export interface Digests {
  /** The 32 bytes of the SHA-256 digest. */
  sha256(bytes: Uint8Array<ArrayBuffer>): Promise<Uint8Array>;
}

export interface PdfExtractor {
  /** Leaves the bytes as they are. A file's fault is an error with a `PdfErrorCode` as `code`. */
  open(bytes: Uint8Array, password?: string): Promise<PdfDocument>;
}

export type PdfErrorCode = "PASSWORD_REQUIRED" | "INCORRECT_PASSWORD" | "CORRUPT_PDF" | "UNKNOWN";

/** Stays parsed between pages, which share their fonts, until it is closed. */
export interface PdfDocument {
  getPageCount(): number;
  /** Pages count from 1. A scanned page has the empty text. */
  extractTextFromPage(page: number): Promise<string>;
  close(): Promise<void>;
}

export interface Clock {
  /** Milliseconds since 1970, as the device's calendar has it. */
  now(): number;
  /** Milliseconds that never jump, for measuring how long something took. */
  elapsed(): number;
}

export interface Clipboard {
  /** Puts a text where other apps can paste it; false when the device did not take it. */
  writeText(text: string): Promise<boolean>;
}

export interface AppLifecycle {
  readonly state: AppState;
  /** Reports each change; returns the function that unsubscribes. */
  subscribe(listener: (state: AppState) => void): () => void;
}

export type AppState = "active" | "inactive" | "background";

export interface BackgroundExecution {
  readonly module: AgentExecutionModule;
  /** Names a task that the system may launch, also in the background. Timers run while it does. */
  registerTask(name: string, task: (payload: unknown) => Promise<void>): void;
}

/** The native service that keeps the app alive for one run. */
export interface AgentExecutionModule {
  /** Makes the service launch the headless task with the payload `{ runId }`. */
  start(runId: string): Promise<void>;
  /** Says that the headless task has taken up the run. */
  acknowledge(runId: string): Promise<void>;
  update(runId: string, status: ExecutionStatus): Promise<void>;
  finish(runId: string, result: ExecutionResult): Promise<void>;
  /** Reports `{ runId, reason }` when the service ends a run that the app has not finished. */
  addListener(event: "onExecutionStop", listener: (payload: unknown) => void): { remove(): void };
}

export type ExecutionStatus = "running" | "saving" | "waiting-user";
export type ExecutionResult = "completed" | "needs-attention" | "failed" | "cancelled";

/** Fixed when the app is built. */
export interface AppConfiguration extends OfficialServiceSettings {
  readonly version: string;
  readonly startupDiagnostics: boolean;
}

/** From the environment of the build, or of a browser's host. Empty texts where it gave none. */
export interface OfficialServiceSettings {
  /** `configured` says that the token was given too; the community needs only the address. */
  readonly publicModelService: { readonly baseUrl: string; readonly configured: boolean };
  /** For announcements and the free models' catalog. */
  readonly publicDataToken: string;
}
