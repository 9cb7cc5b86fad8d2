/*
 * Translates a plan into the text of a Playwright program and sets it into a fixed frame.
 * compileScript numbers the operations, genOperation decides for each whether it reads or writes,
 * and genStatements picks the calls, with genLocator and genApiOptions writing their arguments.
 * Separately, mayWrite judges the plan as a whole for the MAY_WRITE setting. Problems with an
 * operation don't stop the compiling: they become a throw at that operation's place in the
 * program.
 */
import { fieldsOf, type LooseRecord, listOf, plainText } from "../../../../shared/values/index.ts";
import { isReadMethod, onlyReads, SIGN_IN_PATH } from "../../../../shared/web-systems/index.ts";
import { REQUEST_LIMIT_MS } from "../api/exchange.ts";
import { firstUnbound, textForm } from "../plan/bindings.ts";
import {
  isCredentialHeader,
  methodOf,
  type OperationFields,
  operationFieldsOf,
  pauseOf,
} from "../plan/operation.ts";
import { requestOf } from "../plan/web-request.ts";
import frame from "./frame.txt?raw";

const DEFAULT_LIMIT_MS = 15_000;
const EXTRACT_CHARS = 6000;
const LOOKING_TYPES = ["wait", "waitForText", "assertText", "extract", "screenshot"];

/** The only way by which a text of the plan gets into the program. U+2028 and U+2029 would end a comment. */
function literal(value: unknown): string {
  // JSON is valid JavaScript once both separators are escaped, and quotes, backslashes and line
  // breaks in the value can't end the string. An undefined value becomes null.
  return JSON.stringify(value ?? null).replace(
    /[\u2028\u2029]/g,
    (mark) => `\\u${mark.charCodeAt(0).toString(16)}`,
  );
}

const fail = (message: string) => [`throw new Error(${literal(message)});`];

/**
 * The first field present wins, in this order, and the others are ignored. With none, the locator
 * is the page's body.
 */
function genLocator({ selector, testId, role, name, label, placeholder, text }: OperationFields): string {
  if (selector) return `page.locator(${literal(selector)})`;
  if (testId) return `page.getByTestId(${literal(testId)})`;
  // Without any of the three, JSON drops the undefined name and the role alone has to match.
  if (role) return `page.getByRole(${literal(role)}, ${literal({ name: name ?? label ?? text })})`;
  if (label) return `page.getByLabel(${literal(label)})`;
  if (placeholder) return `page.getByPlaceholder(${literal(placeholder)})`;
  return text ? `page.getByText(${literal(text)})` : 'page.locator("body")';
}

function genApiOptions(operation: OperationFields): string {
  const { method, headers, body } = requestOf(operation);
  // Credential headers stay out of the text, since the script may be stored or passed on. The
  // sign-in comes from the storage state at run time.
  const harmless = Object.entries(headers).filter(([name]) => !isCredentialHeader(name));
  const timeout = operation.timeoutMs || DEFAULT_LIMIT_MS;
  // An undefined body vanishes in the JSON, so a request without one gets no data member.
  return literal({
    method,
    ...(harmless.length > 0 && { headers: Object.fromEntries(harmless) }),
    data: body,
    timeout,
  });
}

function genStatements(type: string, operation: OperationFields, op: number, isWrite: boolean): string[] {
  const { url, value, timeoutMs } = operation;
  const limit = literal({ timeout: timeoutMs || DEFAULT_LIMIT_MS });
  // Playwright's locators are strict: an action on several matches would throw without first().
  const element = `${genLocator(operation)}.first()`;
  switch (type) {
    case "apiRequest": {
      const checks = literal({ isWrite, expectStatus: operation.expectStatus });
      const status = `await request(context, ${literal(url)}, ${genApiOptions(operation)}, ${checks})`;
      return [`results.push({ op: ${op}, type: "apiRequest", status: ${status} });`];
    }
    case "goto": {
      const options = literal({ waitUntil: "domcontentloaded", timeout: timeoutMs || REQUEST_LIMIT_MS });
      return [
        `await page.goto(allowed(${literal(url)}), ${options});`,
        `assertSignedIn(${literal(url)}, page.url());`,
      ];
    }
    case "click":
    case "check":
    case "uncheck":
      return [`await ${element}.${type}(${limit});`];
    case "fill":
      return [`await ${element}.fill(${literal(textForm(value ?? ""))}, ${limit});`];
    case "select": {
      // The value wins over the label, and the label over the index. An index of 0 still counts,
      // giving {"index":0}, because it is compared with undefined. With none of the three, the
      // option is the empty string.
      const { optionLabel: label, index } = operation;
      const option =
        value === undefined ? (label ?? (index === undefined ? "" : { index })) : textForm(value);
      return [`await ${element}.selectOption(${literal(option)}, ${limit});`];
    }
    case "press":
      return [`await page.keyboard.press(${literal(operation.key)});`];
    case "wait":
      return [`await page.waitForTimeout(${pauseOf(operation)});`];
    case "waitForText":
    case "assertText": {
      const { text, selector } = operation;
      // The selector matters only where no text is given, and waitFor waits for visibility by
      // default. So both types wait up to the limit, and time out if the text doesn't appear.
      return [`await ${genLocator(text ? { text } : { selector })}.first().waitFor(${limit});`];
    }
    case "extract": {
      const text = `(await ${genLocator({ selector: operation.selector })}.first().innerText(${limit}))`;
      return [
        `results.push({ op: ${op}, type: "extract", text: ${text}.slice(0, ${operation.maxChars || EXTRACT_CHARS}) });`,
      ];
    }
    case "screenshot":
      return [
        `await page.screenshot(${literal({ path: operation.path ?? "screenshot.png", fullPage: operation.fullPage })});`,
      ];
    default:
      // Going on without it would submit a form that lacks its upload, and report success.
      return fail(`unsupported-op:${type}`);
  }
}

function genOperation(raw: LooseRecord, op: number): string[] {
  const [type, risk, operation] = [plainText(raw.type), plainText(raw.risk), operationFieldsOf(raw)];
  // A stated risk decides alone. Without one, a fill counts as a write, and other types go by
  // their method.
  const isRead = risk ? risk === "read" : type !== "fill" && isReadMethod(methodOf(operation));
  // No parameters are given here, so a placeholder left in a write has no value and would be sent
  // as it stands. An operation marked literal may contain such text on purpose.
  const unbound =
    !isRead && !operation.literal && firstUnbound([operation.url, operation.body, operation.value], {});
  const statements = unbound
    ? fail(`unbound-placeholder:${unbound}`)
    : genStatements(type, operation, op, !isRead);
  // The print call comes first, so the output names the operation even where its statement throws.
  return [`print(${literal({ op, type, risk })});`, ...statements];
}

/** The plan may be one that nobody has validated, so its own word for a risk can only raise it. */
function mayWrite(raw: LooseRecord): boolean {
  // A missing risk is taken for "read" here, which leaves the verdict to what the operation does.
  // A click with the risk "read" still gives true, as it is not among LOOKING_TYPES.
  const [type, risk] = [plainText(raw.type), plainText(raw.risk) || "read"];
  const sends = type === "apiRequest" || type === "goto";
  const looksOnly = sends ? onlyReads(requestOf(operationFieldsOf(raw))) : LOOKING_TYPES.includes(type);
  return risk !== "read" || !looksOnly;
}

/** The same plan always gives the same text. */
export function compileScript(plan: unknown, action: string, allowedDomains: readonly string[]): string {
  // Positions count from 0 and become the op numbers in the printed lines and results.
  const operations = listOf(fieldsOf(plan).operations).map(fieldsOf);
  const statements = operations.flatMap(genOperation);
  const parts: Record<string, string[]> = {
    SETTINGS: [
      `const ACTION = ${literal(action)};`,
      `const ALLOWED_DOMAINS = ${literal(allowedDomains)};`,
      `const MAY_WRITE = ${operations.some(mayWrite)};`,
      `const SIGN_IN_PATH = ${SIGN_IN_PATH};`,
    ],
    OPERATIONS: statements.map((statement) => `  ${statement}`),
  };
  // The name passes through literal, so a line break in it can't end the comment and become code.
  // The replacement is a function because in a replacement string a "$&" from the plan would be
  // expanded. A marker without a part is replaced by nothing.
  return [
    `// ${literal(action)}: replays the learned flow without the model.`,
    "// It takes its sign-in from the storage-state file that the environment variable STORAGE_STATE names.",
    frame.replace(/\/\* ([A-Z]+) \*\//g, (_, name: string) => parts[name]?.join("\n") ?? ""),
  ].join("\n");
}
