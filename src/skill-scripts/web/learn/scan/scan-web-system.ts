/*
 * Runs the scan command: it validates the flags, launches a browser, crawls, and prints the
 * resulting document. `crawlIn` joins the request judge, the traffic recorder, the tab and the
 * crawl, which all work on one signed-in context. The findings are one shared object that the
 * crawl fills, and checkpoints and the final document are built from its state at that moment.
 * Documents and progress lines pass through the secret hider before they leave. A failure ends as
 * a JSON report with its own exit status.
 */
import type { Browser } from "playwright-core";
import { type StorageState, storageStateOf } from "../../../../shared/web-systems/index.ts";
import {
  errorText,
  jsonProgram,
  modelConnectionOf,
  printJson,
  Refusal,
  readJsonFile,
  type Terminal,
  writeJsonFile,
} from "../../../base/index.ts";
import {
  judgeRequests,
  launchChromium,
  MissingLibrary,
  openSignedInContext,
  requirePlaywright,
} from "../../browser/index.ts";
import { saveRenewedSession } from "../../login/index.ts";
import type { ScanDocument } from "../../model/index.ts";
import { stripQuery } from "../common/addresses.ts";
import { compactText } from "../common/texts.ts";
import { HarWriter } from "../traffic/har-writer.ts";
import { Crawl, type CrawlNeeds } from "./crawl.ts";
import { LinkAdviser } from "./link-adviser.ts";
import { NetworkRecorder } from "./network-recorder.ts";
import { requestJudge } from "./request-guard.ts";
import { type ScanConfig, validateConfig } from "./scan-config.ts";
import { type Findings, scanDocument } from "./scan-document.ts";
import { type EmitProgress, scanProgress } from "./scan-progress.ts";
import { ScanTab } from "./scan-tab.ts";
import { secretHider } from "./session-secrets.ts";

/**
 * Limits the warnings only; requests beyond it are blocked all the same.
 */
const MAX_WARNINGS_OF_BLOCKS = 100;

/**
 * Never rejects over a failed write: that becomes a progress event, and the crawl goes on.
 */
async function saveCheckpoint(document: ScanDocument, file: string, emit: EmitProgress): Promise<void> {
  if (!file) return;
  await writeJsonFile(file, document).then(
    () =>
      emit("checkpoint_saved", {
        path: file,
        pages: document.pages.length,
        warnings: document.warnings.length,
      }),
    (error) => emit("checkpoint_failed", { path: file, detail: compactText(errorText(error), 240) }),
  );
}

async function crawlIn(
  browser: Browser,
  session: StorageState,
  needs: Omit<CrawlNeeds, "tab">,
): Promise<ScanDocument["status"]> {
  const { config, findings } = needs;
  const blocked = new Set<string>();
  const noteBlocked = ({ method, url }: { method: string; url: string }) => {
    const detail = `${method} ${stripQuery(url)}`;
    // One warning for each method and address without its query, so `/a?x=1` and `/a?x=2` count
    // once. The set has grown by the time its size is compared, so the 100th entry still warns and
    // the 101st does not.
    if (blocked.has(detail) || blocked.add(detail).size > MAX_WARNINGS_OF_BLOCKS) return;
    findings.warnings.push({ url: stripQuery(url), code: "REQUEST_BLOCKED", detail });
  };
  // The judge has to stand before the tab exists, so its callbacks look this variable up at each
  // request. Until it is set, nothing counts as clicked or being tried.
  let tab: ScanTab | undefined;
  // These are functions, not values, because the answers change while the crawl runs: the second
  // is true only until the first page has been recorded.
  const mayLeave = requestJudge(
    config,
    () => findings.pages.length === 0,
    () => tab?.wasClicked === true,
    needs.adviser.advises,
    needs.adviser.allowsCall,
  );
  // During a filter trial every request is refused on purpose, so those refusals leave no warning.
  await judgeRequests(
    browser,
    (request) => !tab?.isTrying && mayLeave(request),
    (request) => tab?.isTrying || noteBlocked(request),
  );
  // A service worker could handle requests out of sight of the page's request events, on which
  // `ScanTab` relies.
  const context = await openSignedInContext(browser, session, {
    acceptDownloads: false,
    serviceWorkers: "block",
  });
  // Nobody can tell which messages of a socket write. The page gets one that stays silent.
  await context.routeWebSocket(/./, (socket) => noteBlocked({ method: "WebSocket", url: socket.url() }));
  let har = config.harFile ? new HarWriter(config.harFile, secretHider(session, config.baseUrl)) : null;
  try {
    const recorder = new NetworkRecorder(config, (entry) => har?.add(entry));
    // Playwright routes only sockets opened after `routeWebSocket` was called, so the page is
    // created after it.
    const page = await context.newPage();
    tab = new ScanTab(page, recorder, config, needs.adviser);
    const status = await new Crawl({ ...needs, tab }).run();
    // Needs the page still open. A crawl that ended in another way leaves the session file as it
    // was.
    if (config.sessionFile && status === "complete") await saveRenewedSession(page, session, config);
    return status;
  } finally {
    har?.close();
    // The browser is closed only later, in `runScan`, so the recorder may still hand over entries.
    // With null they are dropped instead of reaching a closed writer.
    har = null;
  }
}

async function runScan(config: ScanConfig, terminal: Terminal): Promise<void> {
  const { chromium } = requirePlaywright(terminal.env);
  const { headful, maxPages, interactiveReadonly, routeHintCount, seedRoutes, outputFile } = config;
  const session = storageStateOf(config.sessionFile && (await readJsonFile(config.sessionFile)));
  const hideSession = secretHider(session, config.baseUrl);
  const emit = scanProgress({ report: (line) => terminal.report(hideSession(line)) });
  const findings: Findings = { pages: [], warnings: [], seedUrlCount: 0 };
  // Hiding works on the serialized text, so it reaches strings at any depth. Parsing it again also
  // makes a copy, which pages found later cannot change while a checkpoint is being written.
  const documentSoFar = (status: ScanDocument["status"]): ScanDocument =>
    JSON.parse(hideSession(JSON.stringify(scanDocument(config, findings, status))));
  emit("browser_launch", {
    headful,
    maxPages,
    interactiveReadonly,
    routeHints: routeHintCount,
    seedUrls: seedRoutes.length + 1,
  });
  const browser = await launchChromium(chromium, { headless: !headful }, terminal.env);
  const status = await crawlIn(browser, session, {
    config,
    findings,
    emit,
    adviser: await LinkAdviser.open(modelConnectionOf(terminal.env), config.adviceFile),
    saveCheckpoint: (status) => saveCheckpoint(documentSoFar(status), outputFile, emit),
  }).finally(() => browser.close());

  const document = documentSoFar(status);
  const { pages, warnings, actionCandidates, apiContracts, code } = document;
  // Unlike a checkpoint, a failed write here rejects, so the command ends as `SCAN_FAILED` and
  // prints no document.
  if (outputFile) await writeJsonFile(outputFile, document);
  printJson(terminal, document);
  // Only a document stopped at a sign-in wall has a `code`.
  if (code) return emit("scan_stopped", { code, pages: pages.length });
  const counts = {
    warnings: warnings.length,
    actions: actionCandidates.length,
    apiContracts: apiContracts.length,
  };
  emit("scan_done", { pages: pages.length, ...counts });
}

/**
 * Status 2 means refused input, 3 a missing Playwright and 1 anything else. A `Refusal` keeps its
 * code in `message`, and its readable text is among the members.
 */
function failureOf(error: unknown): [status: number, members: object] {
  if (error instanceof Refusal) return [2, { code: error.message, ...error.members }];
  if (!(error instanceof MissingLibrary)) return [1, { code: "SCAN_FAILED", message: errorText(error) }];
  const message = "Playwright package is not installed in this runtime.";
  return [3, { code: "PLAYWRIGHT_PACKAGE_MISSING", message, detail: error.message }];
}

/** A sign-in wall ends with status 0: the document says so, and only then does the orchestrator read it. */
export const scanWebSystem = jsonProgram(
  {
    usage:
      "Usage: scan_web_system --base-url <url> --allowed-domain <host> [--storage-state <file>] [--interactive-readonly] [--max-pages <n>] [--timeout-ms <n>] [--headful] [--learning-mode <mode>] [--test-environment <name>] [--allow-mutating-learning] [--har-path <file>] [--frontend-source <file>] [--advice <file>] [--out <file>] [--dry-run]",
    values: [
      ...["base-url", "allowed-domain", "storage-state", "max-pages", "timeout-ms", "learning-mode"],
      ...["test-environment", "har-path", "frontend-source", "advice", "out"],
    ],
    switches: ["interactive-readonly", "headful", "allow-mutating-learning", "dry-run"],
  },
  async (flags, terminal) => {
    try {
      // Runs ahead of the dry-run test, so a dry run also reads the source map and refuses what a
      // real scan would refuse here.
      const config = await validateConfig(flags, terminal);
      if (flags.has("dry-run")) printJson(terminal, { ok: true, dryRun: true, ...config });
      else await runScan(config, terminal);
    } catch (error) {
      const [status, members] = failureOf(error);
      // The failure goes out by `report`, which the tests read as stderr, so stdout is left to the
      // document.
      terminal.report(JSON.stringify({ ok: false, ...members }, null, 2));
      terminal.markFailed(status);
    }
  },
);
