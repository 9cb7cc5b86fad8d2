/*
 * Turns the description of one kind of media into a command that reads a JSON request, picks one
 * provider, orders once and saves what comes back. The order is the state that the steps share:
 * the adapter reaches it only as placeOrder, a failed delivery may leave it open for the next run,
 * and close ends it with the printed block. Errors travel up by class, and the class decides what
 * is said about payment.
 */
import { mkdir } from "node:fs/promises";
import path from "node:path";
import {
  ENGINE_SESSION_VARIABLE,
  FILM_PIECE_VARIABLE,
  GENERATED_ASSETS_FOLDER,
  type GeneratedMediaKind,
  generatedMediaBlock,
  type SavedMedia,
} from "../../shared/generated-media/index.ts";
import { fieldsOf, type LooseRecord } from "../../shared/values/index.ts";
import {
  type Command,
  errorText,
  inLanguage,
  ScriptFailure,
  setting,
  type Terminal,
  workFolderFor,
} from "../base/index.ts";
import { FinishedOrder, type OpenOrder, openOrder, UnansweredOrder, UndeliveredOrder } from "./open-order.ts";
import type { AdapterContext, AdapterResult, MediaRequest, ProviderAdapter } from "./provider.ts";
import { downloadFile, saveMedia, writeResultRecord } from "./save.ts";

/** What sets the command for one kind of media apart from the others. */
export interface MediaKind {
  readonly kind: GeneratedMediaKind;
  readonly names: readonly [english: string, chinese: string];
  /** Where the request holds its words. The first is named when they are missing. */
  readonly promptFields: readonly string[];
  /**
   * Their order counts: when nobody chooses, the first configured one is taken, unless tovix is
   * configured too.
   */
  readonly adapters: readonly ProviderAdapter[];
  /**
   * Gives the ending without a dot. The request comes along because an address may say nothing
   * about the form.
   */
  extensionOf(url: string, request: MediaRequest): string;
}

/** One request on standard input, one order at one provider, the saved files as a block on standard output. */
export function mediaCommand(media: MediaKind): Command {
  const { kind } = media;
  return async (terminal) => {
    const report = (line: string) => terminal.report(`[tovix-${kind}-generation] ${line}`);
    const logProgress = (english: string, chinese: string) => report(inLanguage(terminal, english, chinese));
    // Declared outside the try, since the failure path and close need it too. It stays undefined
    // when the request itself is refused.
    let order: OpenOrder | undefined;
    // Stays empty after a failure, and that is how close learns of it.
    let made = "";
    try {
      const request = await readRequest(media, terminal);
      const folder = path.resolve(terminal.cwd, String(request.output_dir || GENERATED_ASSETS_FOLDER));
      order = openOrder(path.join(workFolderFor(terminal.cwd), "orders"), { ...terminal, logProgress });
      const context: AdapterContext = {
        ...terminal,
        kind,
        logProgress,
        placeOrder: order.place,
      };
      made = await generate(media, { request, folder }, terminal, context);
    } catch (error) {
      // May call leaveOpen on the order, so it has to come before close, which runs after success
      // and failure alike.
      const { message, detail } = await failureFrom(error, order, media, terminal);
      report(detail ? `${message}\n${detail}` : message);
      terminal.markFailed();
    }
    await order?.close(made);
  };
}

/**
 * Sorts an error by what is known of the payment. A ScriptFailure has its words already and passes
 * through, an UnansweredOrder leaves the payment unknown, and an UndeliveredOrder is paid for.
 * Anything else gets the general line with its own text as detail.
 */
async function failureFrom(
  error: unknown,
  order: OpenOrder | undefined,
  { names }: MediaKind,
  terminal: Terminal,
): Promise<ScriptFailure> {
  if (error instanceof ScriptFailure) return error;
  const general = inLanguage(terminal, `${names[0]} generation failed.`, `${names[1]}生成失败。`);
  if (error instanceof UnansweredOrder)
    return new ScriptFailure(
      general,
      inLanguage(
        terminal,
        `${error.message}\nIt cannot be known whether the order was paid for. Tell the user so, and ask before you order it again: the same request, run once more, is a new order.`,
        `${error.message}\n无法确定该订单是否已计费。请如实告诉用户，并在重新下单前征得同意：再次运行同一请求就是新的订单。`,
      ),
    );
  if (!(error instanceof UndeliveredOrder)) return new ScriptFailure(general, errorText(error));
  // Told a bare failure, the agent would order again.
  const advice = (await order?.leaveOpen())
    ? inLanguage(
        terminal,
        "The order is placed and paid for. The same request, run once more, tries again to fetch it and orders nothing new.",
        "订单已提交并已计费。再次运行同一请求只会重新取回结果，不会重新下单。",
      )
    : inLanguage(
        terminal,
        "The order is placed and paid for. Do not order it again unless the user asks.",
        "订单已提交并已计费。除非用户要求，不要重新生成。",
      );
  // The error's text holds the task id and the addresses from whatWasMade, so the user can still
  // find what was paid for.
  return new ScriptFailure(general, `${errorText(error)}\n${advice}`);
}

/** Answers the block that it has printed. */
async function generate(
  media: MediaKind,
  { request, folder }: { request: MediaRequest; folder: string },
  terminal: Terminal,
  context: AdapterContext,
): Promise<string> {
  const { kind, names } = media;
  // Chosen before the folder is made, so an unknown provider leaves no folder behind.
  const adapter = selectProvider(media, request, context);
  await mkdir(folder, { recursive: true });

  // A FinishedOrder is thrown but is no failure: it carries a block that is ready to print. It is
  // turned back into a value here, and nothing is downloaded or saved for it.
  const result = await adapter.generate(request, context).catch((error) => {
    if (error instanceof FinishedOrder) return error;
    throw error;
  });
  if (result instanceof FinishedOrder) {
    terminal.print(result.content);
    return result.content;
  }
  const files = await saveAll(media, { request, result, folder }, context);
  // Empty content is skipped while saving, so a task can finish and still leave no file.
  if (!files.length)
    throw new ScriptFailure(
      inLanguage(
        terminal,
        `${names[0]} task finished but produced no files.`,
        `${names[1]}任务完成，但没有产物。`,
      ),
    );

  const { taskId = "" } = result;
  const content = generatedMediaBlock(kind, taskId, files);
  terminal.print(content);
  // Pieces of a film are no results, and in another folder nobody looks for the record.
  const isLookedFor =
    folder === path.join(path.dirname(workFolderFor(terminal.cwd)), GENERATED_ASSETS_FOLDER);
  // The block is printed by now, so an early return gives up the record and nothing else.
  if (kind === "speech" || !isLookedFor || setting(terminal.env, FILM_PIECE_VARIABLE)) return content;
  const record = {
    type: kind,
    provider: adapter.id,
    taskId,
    content,
    createdAt: terminal.now(),
    engineSessionId: terminal.env[ENGINE_SESSION_VARIABLE],
  };
  // The files are saved and told. A failure here would make the agent order them again.
  await writeResultRecord(folder, record).catch(() => undefined);
  return content;
}

/**
 * Empty input counts as an empty object and so fails for its missing words, not for bad JSON.
 * Whatever field held the words, the adapters find them trimmed in prompt.
 */
async function readRequest({ promptFields }: MediaKind, terminal: Terminal): Promise<MediaRequest> {
  let fields: LooseRecord;
  try {
    fields = fieldsOf(JSON.parse((await terminal.readInput()) || "{}"));
  } catch (error) {
    throw new ScriptFailure(
      inLanguage(terminal, "stdin must be JSON.", "stdin 必须是 JSON。"),
      errorText(error),
    );
  }
  // The first field that is not empty wins, and only then is it trimmed. With text " " and input
  // "x" the blank text is taken, and the request ends as one without words.
  const prompt = String(promptFields.map((name) => fields[name]).find(Boolean) ?? "").trim();
  if (prompt) return { ...fields, prompt };
  throw new ScriptFailure(inLanguage(terminal, `Missing ${promptFields[0]}.`, `缺少 ${promptFields[0]}。`));
}

/** There is no second choice: another provider would bill another account. */
function selectProvider(media: MediaKind, request: MediaRequest, context: AdapterContext): ProviderAdapter {
  const { kind, names, adapters } = media;
  // The request wins over the variable, and the variable over what is configured. A named provider
  // is not checked for a key here; that shows when its adapter opens the account.
  const chosen =
    request.provider ||
    context.env[`TOVIX_${kind.toUpperCase()}_PROVIDER`] ||
    inferProviderFromEnv(adapters, context);
  if (!chosen)
    throw new ScriptFailure(
      inLanguage(
        context,
        `No ${kind} generation provider is configured. Choose an available provider in Settings, or pass provider explicitly in JSON with the matching key configured.`,
        `没有配置${names[1]}生成 provider。请先在设置中选择可用服务商，或在 JSON 中显式传入 provider 并配置对应 Key。`,
      ),
    );
  // The ids are in lower case, so MiniMax finds minimax.
  const key = String(chosen).toLowerCase();
  const adapter = adapters.find(({ id }) => id === key);
  if (adapter) return adapter;
  throw new ScriptFailure(
    inLanguage(context, `Unsupported ${kind} provider: ${key}`, `不支持的${names[1]} provider：${key}`),
    `available: ${adapters.map(({ id }) => id).join(", ")}`,
  );
}

/** The product's gateway comes first, then the others in their order. */
function inferProviderFromEnv(
  adapters: readonly ProviderAdapter[],
  context: AdapterContext,
): string | undefined {
  const configured = adapters.filter((adapter) => adapter.isConfigured(context)).map(({ id }) => id);
  // Undefined when nothing is configured, which selectProvider turns into its failure.
  return configured.includes("tovix") ? "tovix" : configured[0];
}

/**
 * Works through the results one by one and stops at the first that fails. The provider has done
 * its work by then, so the failure becomes an UndeliveredOrder. Files saved before it stay in the
 * folder and are named in the message.
 */
async function saveAll(
  { kind, extensionOf }: MediaKind,
  { request, result, folder }: { request: MediaRequest; result: AdapterResult; folder: string },
  context: AdapterContext,
): Promise<SavedMedia[]> {
  const { urls = [], buffers = [], isLocal = false } = result;
  // Functions, not promises: a download starts only when the loop below reaches it, inside the try
  // that turns its failure into an UndeliveredOrder.
  const downloads = urls.map((url, index) => async () => {
    const place = `${index + 1}/${urls.length}`;
    if (kind === "image")
      context.logProgress(`Downloading image ${place}...`, `正在下载生成图片 ${place}...`);
    return { data: await downloadFile(url, isLocal, context), ext: extensionOf(url, request) };
  });
  const inline = buffers.map((buffer) => async () => buffer);
  const files: SavedMedia[] = [];
  // Speech takes inline data first, other kinds take downloads first. With one of each, the inline
  // audio becomes speech-1 and the download speech-2.
  for (const obtain of kind === "speech" ? [...inline, ...downloads] : [...downloads, ...inline]) {
    // The number counts saved files, so empty content leaves no gap.
    const prefix = result.isSingle ? kind : `${kind}-${files.length + 1}`;
    try {
      const content = await obtain();
      if (content.data.length) files.push(await saveMedia(folder, { prefix, ...content }, context));
    } catch (error) {
      throw new UndeliveredOrder([errorText(error), ...whatWasMade(result, files)].join("\n"));
    }
  }
  return files;
}

/**
 * Only addresses on the network are listed; a file: or data: address is left out.
 */
function whatWasMade({ taskId, urls = [] }: AdapterResult, saved: readonly SavedMedia[]): string[] {
  return [
    ...(taskId ? [`task_id=${taskId}`] : []),
    ...urls.filter((url) => /^https?:/.test(url)).map((url) => `url=${url}`),
    ...saved.map((file) => `saved=${file.path}`),
  ];
}
