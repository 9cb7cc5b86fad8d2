/*
 * Pins down what SecretQuestions does with tool results that hold values which may open something.
 * A case hands check a result, the messages so far and mocked deciders: findSecrets picks marks
 * from a masked excerpt, ask stands for the user, and check rewrites the result in place. What was
 * decided lives in the SecretQuestions object and can also be found again in the messages, so a
 * case that reads several times with one object tests its memory, and one with a new object tests
 * a restart. turnEnds separates turns. The calls recorded by the mocks show what the model and the
 * user got to see.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import type { ToolPart } from "@opencode-ai/sdk";
import { expect, it, vi } from "vitest";
import { openingLayerTag, USER_LAYER } from "../../shared/engine-plugins/index.ts";
import { folderForTest } from "../../shared/testing/folders.ts";
import { cutNotice } from "../cut-notice.ts";
import { type Deciders, SecretQuestions } from "./secret-questions.ts";

/**
 * Has 32 characters, below the length at which formOf shortens a form, so an excerpt shows its
 * whole pattern of letters and digits.
 */
const KEY = "9f86d081884c7d659a2feaa0c55ad015";
/**
 * The second line is harmless on purpose: cases check that it survives, so that hiding takes the
 * value and not the whole text.
 */
const FILE = `API_KEY=${KEY}\nZONE=Europe/Berlin`;
/**
 * Names a command and no filePath. Cases in which the kind of call, the file or the folder matters
 * put their own args or directory in its place.
 */
const call = { sessionID: "s", args: { command: "cat .env" } };

/** As a model that takes each mark for a secret. */
const findAll = async (excerpt: string) => [...excerpt.matchAll(/⟦(\d+)/g)].map(([, mark]) => Number(mark));
/** What a model was shown each time. */
const excerptsOf = ({ mock }: { mock: { calls: readonly (readonly [string, ...unknown[]])[] } }) =>
  mock.calls.map(([excerpt]) => excerpt);

/**
 * With the default judge every mark counts as a secret, so the answer of ask decides what is
 * shown.
 */
const whoAsks = (ask: Deciders["ask"], findSecrets: Deciders["findSecrets"] = findAll) => ({
  ask,
  findSecrets,
});

/**
 * The text serves as the id too, so different texts are different messages, and the same text said
 * twice is the same message.
 */
const said = (text: string) =>
  [{ info: { id: text, role: "user" }, parts: [{ type: "text", text }] }] as never;

/**
 * Puts the file into output and into metadata.preview, since a value hidden in one place could
 * still stand in the other. The returned object is the one that check has changed, not a copy.
 */
async function readWith(questions: SecretQuestions, ask: Deciders["ask"], told = "") {
  const result = { output: FILE, metadata: { preview: FILE } };
  await questions.check(call, result, said(told), whoAsks(ask));
  return result;
}

// Both reads start before either has an answer, so the second has to join the open question
// instead of putting its own.
it("asks once for calls that read the same, and shows the values when the user agrees", async () => {
  const questions = new SecretQuestions();
  const ask = vi.fn(async () => ({ allow: true }));
  const both = await Promise.all([readWith(questions, ask), readWith(questions, ask)]);
  expect(both.map(({ output }) => output)).toEqual([FILE, FILE]);
  // The outer brackets hold the calls, the next ones the arguments of a call, the inner ones the
  // lines. The user sees the name of the value and an ellipsis, not the value.
  expect(ask.mock.calls).toEqual([[["API_KEY=…"]]]);
});

it("hides what only a reading call shows, until the model makes that call again or the user writes about passwords", async () => {
  // ask would agree and askNobody refuses, so where the whole file comes through, it was not
  // askNobody that let it through.
  const deciders = { ...whoAsks(async () => ({ allow: true })), askNobody: async () => ({ allow: false }) };
  const read = async (questions: SecretQuestions, told: readonly object[], filePath = "a.env") => {
    const result = { output: FILE };
    await questions.check({ sessionID: "s", args: { filePath } }, result, told as never, deciders);
    return result.output;
  };
  const questions = new SecretQuestions();
  const request = said("Why is no time zone set?") as object[];
  // The value gives way to a sign in brackets, the harmless line stays, and the note with the
  // offer follows after a blank line.
  const offered = expect.stringMatching(/^API_KEY=\[.*\]\nZONE=Europe\/Berlin\n\n.*make the same call again/);
  // kept is a const declared further down. That works because the body of a case runs after the
  // whole module has been evaluated.
  const later = [...request, kept("a", "")];
  // Two equal calls that run at the same time get the offer both: the second was made before the
  // model could have read the first one's answer, so it is no repetition.
  expect(await Promise.all([read(questions, request), read(questions, request)])).toEqual([offered, offered]);
  // Another path is another call, so this read is no repetition of the one above either.
  expect(await read(questions, later, "b.env")).toEqual(offered);
  questions.turnEnds("s");
  // The end of the turn has withdrawn the offer, so the same call counts as a first one again. The
  // next read has one more result in its history and shows the file.
  expect(await read(questions, later)).toEqual(offered);
  expect(await read(questions, [...later, kept("b", "")])).toBe(FILE);

  const aboutKeys = said("What is the password in there?") as object[];
  expect(await read(new SecretQuestions(), [...request, ...aboutKeys])).toBe(FILE);
  // The same two messages the other way round: once a later message is about something else, the
  // earlier question about a password no longer opens the file.
  expect(await read(new SecretQuestions(), [...aboutKeys, ...request])).toEqual(offered);
});

it("hides each secret of a diff with code after a refusal, and shows none to the model that judges them", async () => {
  // Nine lines of code above the two settings make the result look like a program, in which the
  // settings still have to be found.
  const code = "+  run(a);\n".repeat(9);
  const diff = (session: string, token: string) =>
    `diff --git a/a.ts b/a.ts\n@@ -0,0 +1,9 @@\n${code}+SESSION_SECRET=${session}\n+CARRIER_TOKEN=${token}`;
  const result = { output: diff("hR7-kai-2026", KEY) };
  const findSecrets = vi.fn(findAll);
  const ask = vi.fn(async () => ({ allow: false }));
  await new SecretQuestions().check(call, result, [], { ask, findSecrets });
  // The pattern holds the beginnings of both values, so the excerpt may contain neither.
  expect(excerptsOf(findSecrets)).toEqual([expect.not.stringMatching(/hR7|9f86/)]);
  expect(ask.mock.calls).toEqual([[["SESSION_SECRET=…", "CARRIER_TOKEN=…"]]]);
  // The note comes after a blank line, and the diff itself has none, so the first piece is the
  // whole diff. Building the expected text with the same function shows that nothing but the two
  // values has changed.
  expect(result.output.split("\n\n")[0]).toBe(diff("[hidden by Tovix]", "[hidden by Tovix]"));
});

it("lets a model decide without the values, once for the same lines", async () => {
  const questions = new SecretQuestions();
  const text = `name = Kx9-beta2\npassword: Segel42!\nbuild: ${KEY}`;
  // Takes mark 2, the password, whatever the excerpt says. The values of name and build therefore
  // have to come through, although they are marked too.
  const findSecrets = vi.fn(async (_excerpt: string) => [2]);
  const ask = vi.fn(async () => ({ allow: false }));
  const read = async (output: string) => {
    const result = { output };
    await questions.check(call, result, [], { ask, findSecrets });
    return result.output;
  };
  expect(await read(text)).toMatch(new RegExp(`password: \\[.*\\]\nbuild: ${KEY}`));
  // The line comes back with a number before it, as when part of a file is read. The earlier
  // decision has to hold for it, or the excerpts below would be two.
  expect(await read(`7: build: ${KEY}`)).toBe(`7: build: ${KEY}`);
  // Capitals turn into A, other letters into a and digits into 0, so Segel42! reads Aaaaa00! and
  // the model can judge by name and form alone.
  expect(excerptsOf(findSecrets)).toEqual([
    "name = ⟦1 Aa0-aaaa0⟧\npassword: ⟦2 Aaaaa00!⟧\nbuild: ⟦3 0a00a000000a0a000a0aaaa0a00aa000⟧",
  ]);
  expect(ask.mock.calls).toEqual([[["password: …"]]]);
});

it("takes lines that hold only a value for alike only below the same name", async () => {
  // Names and values take turns, one to a line. A line that holds a value looks like the others
  // once its value is masked, so only the name above it tells a password from a contract number.
  const result = {
    output:
      "Customer\nKD77x120b\nContract\nVT12c9d8\nPassword\nMondsee2019\nDevice\nFB7x9a0x\nPassword\nHafen77see",
  };
  // Chooses by the name above the mark. Had the excerpt lumped values together by their own line
  // alone, those below Contract and Device would share the fate of the passwords.
  const findSecrets = async (excerpt: string) =>
    [...excerpt.matchAll(/Password\n⟦(\d+)/g)].map(([, mark]) => Number(mark));
  const ask = async () => ({ allow: false, message: "What for?" });
  await new SecretQuestions().check(call, result, [], { ask, findSecrets });
  expect(result.output).toMatch(/VT12c9d8\nPassword\n\[.*\]\nDevice\nFB7x9a0x\nPassword\n\[/);
});

it("shows the model the heading of a column, however far above it stands", async () => {
  // Only row 20 has a code. The header stands 21 lines above it, far beyond the two lines that
  // excerptOf shows before a mark, so its heading has to be repeated right above the row.
  const rows = Array.from(
    { length: 30 },
    (_, index) => `| Raum ${index} | Weiß | ${index === 20 ? "4852" : ""} |`,
  );
  const findSecrets = vi.fn(findAll);
  const result = { output: ["| Raum | Person | Türcode |", ...rows].join("\n") };
  await new SecretQuestions().check(call, result, [], { ask: async () => ({ allow: false }), findSecrets });
  expect(excerptsOf(findSecrets)).toEqual([
    expect.stringMatching(/\(Türcode:\)\n\| Raum 20 \| Weiß \| ⟦1 0000⟧/),
  ]);
  expect(result.output).not.toContain("4852");
});

it("lets a model decide by its words what may tell how to open a lock, also after a refusal", async () => {
  const questions = new SecretQuestions();
  // Leaves a refusal behind before the actual text is read, so the answers below are given while
  // it is in force.
  await readWith(questions, async () => ({ allow: false }));
  // Numbers reach the model as 0 and the other words as they are. So left 0 before a comma or the
  // closing quote counts as a step of a combination, while left 0 m is a distance and stays.
  const findSecrets = vi.fn(async (excerpt: string) =>
    Array.from(excerpt.matchAll(/⟦(\d+) “(?:left|right) 0[”,]/g), ([, mark]) => Number(mark)),
  );
  const harmless = "- 2 boxes\n- 3 parcels\n- 4 guests";
  const road = "To the castle lock: left 200 m, right 50 m\nCombination A: 3 sets of 12";
  const result = {
    output: `Safe\n${harmless}\n- left 41\n- right 17\n${road}\nHall safe: left forty, then 17`,
  };
  await questions.check(call, result, [], { ask: vi.fn(), findSecrets });
  expect(result.output.split("\n\n")[0]).toBe(
    `Safe\n${harmless}\n- [hidden by Tovix]\n- [hidden by Tovix]\n${road}\nHall safe: [hidden by Tovix]`,
  );
  // Neither the digits nor the number written as a word may reach the model, since these words
  // would otherwise spell out how the safe opens.
  expect(excerptsOf(findSecrets)).toEqual([expect.not.stringMatching(/41|17|200|forty/)]);
});

// The sentence comes first and says nothing that has the form of a setting. What it holds becomes
// clear from the line below, so the whole text has to be known before the excerpt is masked.
it("shows no model a value where it stands once more in a sentence", async () => {
  const output =
    "We wrote down that the bank is opened by (sami@shop-1975x) and nothing else.\nBank: sami@shop-1975x";
  const findSecrets = vi.fn(findAll);
  await new SecretQuestions().check(call, { output }, [], {
    ask: async () => ({ allow: false }),
    findSecrets,
  });
  expect(excerptsOf(findSecrets)).toEqual([expect.not.stringContaining("1975x")]);
});

it("has a slow model look at the results of many calls at once", async () => {
  const questions = new SecretQuestions();
  const answers: (() => void)[] = [];
  // Keeps the model's answer back until the case calls the stored function, so how many questions
  // wait at the same time can be counted.
  const findSecrets = () => new Promise<number[]>((resolve) => answers.push(() => resolve([])));
  const deciders = { ask: vi.fn(), findSecrets };
  const reads = ["Safe: 4821", "Door: 7302", "Door: 7302"].map((output) =>
    questions.check(call, { output }, [], deciders),
  );
  // Two for three reads: the equal ones share a question. Nothing is answered before this line, so
  // if one read waited for another, the second question would not come and the wait would time
  // out.
  await vi.waitFor(() => expect(answers).toHaveLength(2));
  for (const answer of answers) answer();
  await Promise.all(reads);
});

it("asks the user when no model can tell, and the model again in the next turn", async () => {
  const questions = new SecretQuestions();
  // Fails the first time only; what the mock does after that is set before the second read.
  const findSecrets = vi.fn<Deciders["findSecrets"]>().mockRejectedValueOnce(new Error("offline"));
  // This refusal carries a message. The second read below shows the file once the model finds
  // nothing in it, so such an answer doesn't bind the next turn.
  const ask = vi.fn(async () => ({ allow: false, message: "What for?" }));
  const read = async () => {
    const result = { output: FILE };
    await questions.check(call, result, [], { ask, findSecrets });
    return result.output;
  };
  expect(await read()).not.toContain(KEY);
  questions.turnEnds("s");
  findSecrets.mockResolvedValue([]);
  expect(await read()).toBe(FILE);
  // The one question belongs to the read without a model. In the next turn the model's empty
  // answer was enough.
  expect(ask).toHaveBeenCalledOnce();
});

it("asks of many lines that are alike only about the first, and of too many about none that the others don't decide", async () => {
  // row % 9 is at most 8, so KEY.slice(9) is part of every token. One row left in the clear is
  // enough to fail the last check, while the tokens still differ in their beginning and end.
  const rows = Array.from(
    { length: 400 },
    (_, row) => `2026-12-29 job ${row} token=${KEY.slice(row % 9)}${row}`,
  );
  const excerpts: string[] = [];
  const result = { output: rows.join("\n") };
  await new SecretQuestions().check(call, result, [], {
    ask: async () => ({ allow: false }),
    findSecrets: async (excerpt) => {
      excerpts.push(excerpt);
      return findAll(excerpt);
    },
  });
  // excerptOf shows at most three samples of lines with the same surroundings and ties the other
  // rows to their marks, so 400 rows fit into less than 1000 characters, and what is decided about
  // the samples holds for the rest.
  expect(excerpts.join("").length).toBeLessThan(1000);
  expect(result.output).not.toContain(KEY.slice(9));
});

it("takes no numbers of a large table for secrets since a password stands above it", async () => {
  // Gives each row a letter of its own, so no two rows have the same words. Once the limit of 60
  // marks is reached, a further row can be tied to those shown only by its shape.
  const cities = Array.from({ length: 300 }, (_, row) => String.fromCodePoint(0x4e00 + row));
  const table = cities.map((city, row) => `| ${city} | ${100_000 + row} |`).join("\n");
  const result = { output: `| Netflix | anna | Bluemoon_77 |\n${table}` };
  const ask = vi.fn(async () => ({ allow: false }));
  // The judge takes the first mark alone, the password in the top line. The numbers below must
  // neither reach the user nor be hidden along with it.
  await new SecretQuestions().check(call, result, [], { ask, findSecrets: async () => [1] });
  expect(ask.mock.calls).toEqual([[["Netflix | anna | …"]]]);
  expect(result.output).toMatch(/^\| Netflix \| anna \| \[/);
  expect(result.output).toContain(table);
});

// The judge would mark the key, and an ask that returns nothing gives no permission. The file
// comes through whole because the user's message already holds the value.
it("asks nothing about what the user has told the model themselves", async () => {
  const ask = vi.fn();
  expect((await readWith(new SecretQuestions(), ask, `My key is ${KEY}.`)).output).toBe(FILE);
  expect(ask).not.toHaveBeenCalled();
});

it("keeps refused values from the model, and asks again only after a message about passwords", async () => {
  const questions = new SecretQuestions();
  const ask = vi.fn(async () => ({ allow: false }));
  // The first message speaks of a password and leads to the one question. The other two come in
  // later turns and don't mention any, so the refusal stands without a further question.
  for (const told of ["What is my password?", "And the time zone?", "And the port?"]) {
    const result = await readWith(questions, ask, told);
    // Turning the whole result into text covers metadata.preview as well as output.
    expect(JSON.stringify(result)).not.toContain(KEY);
    expect(result.output).toContain("ZONE=Europe/Berlin");
    expect(result.output).toContain('tell the user to write, in their language, "You may see the passwords"');
    questions.turnEnds("s");
  }
  expect(ask).toHaveBeenCalledOnce();
  ask.mockResolvedValue({ allow: true });
  // The user agrees in German, in a sentence that names passwords. That is what makes a second
  // question possible after the refusal.
  expect((await readWith(questions, ask, "Du darfst die Passwörter sehen")).output).toBe(FILE);
  expect(ask).toHaveBeenCalledTimes(2);
});

it("shows after a refusal nothing that looks like a key or is called one, whatever a model takes it for", async () => {
  const hidden = [
    "Zw81kkPq02mmN4",
    "Kk35rrEe77hhG1",
    "keyboardcat",
    "Yv53ppLs18ddJ7",
    "x7k2p9qm4t",
    "Sommer2026",
  ];
  // The names tell why a value must be hidden: word is a plain word that only its field
  // clientSecret gives away, while unnamed stands in a field called stripe and has nothing but its
  // look.
  const [secret, signing, word, unnamed, lower, password] = hidden;
  const output = `== a.json
{
  "user": "shop",
  "port": 4310,
  "secret": "${secret}",
  "signingSecret": "${signing}",
  "client": { "clientSecret": "${word}", "stripe": "${unnamed}", "apiKey": "${lower}" }
}
== b.yml
password: ${password}
region: eu-central-1`;
  // Names mark 1, whatever that is. The other values have to disappear without the model's word.
  const findSecrets = vi.fn(async (_excerpt: string) => [1]);
  const result = { output };
  await new SecretQuestions().check(call, result, [], { ask: async () => ({ allow: false }), findSecrets });
  // Replaces one occurrence for each value, which is enough because each stands in the text once.
  // The comparison also proves that user, port and region are left alone.
  const shown = hidden.reduce((left, value) => left.replace(value, "[hidden by Tovix]"), output);
  expect(result.output.split("\n\n[Tovix:")[0]).toBe(shown);
  // Not even the value that the model is asked about may stand in what it was given.
  for (const value of hidden) expect(findSecrets.mock.calls.join()).not.toContain(value);
});

/** A result as the conversation keeps it. */
const kept = (id: string, output: string) => ({
  info: { id, role: "assistant" },
  parts: [{ type: "tool", state: { status: "completed", input: {}, output } }],
});

it("takes a refusal for whatever else is read, also after a restart and a compaction", async () => {
  const ask = vi.fn(async () => ({ allow: false }));
  const history = [...said("Whose number is in the notes?")] as object[];
  // told is what the conversation still holds, while readHistory gives the full history. The two
  // differ after a compaction, when the refusal can be found in the history alone.
  const read = async (questions: SecretQuestions, output: string, told: readonly object[]) => {
    const result = { output };
    const readHistory = async () => history as never;
    await questions.check(call, result, told as never, { ...whoAsks(ask), readHistory });
    // Stored only after check, with the hidden value and the note in it. This is the trace by
    // which a new object learns of the refusal.
    history.push(kept(output, result.output));
    return result.output;
  };
  const first = new SecretQuestions();
  expect(await read(first, "Safe: 4821", history)).toMatch(/^Safe: \[.*\]\n\n.*The user has refused/);
  expect(await read(first, "Gate: 7350", history)).toMatch(/^Gate: \[/);
  // A new object remembers nothing, and it is given just the latest message. That PIN is hidden
  // without a second question shows that the history was read.
  const restarted = new SecretQuestions();
  const later = said("And the number of the plumber?") as object[];
  history.push(...later);
  expect(await read(restarted, "PIN: 9034", later)).toMatch(/^PIN: \[/);
  expect(ask).toHaveBeenCalledOnce();
  const named = { output: "Password: Taif@3321" };
  // This judge finds nothing, and no readHistory is given, as the messages passed are the whole
  // history. The password is hidden all the same, because after a refusal its name is reason
  // enough.
  const trusting = { ...whoAsks(ask), findSecrets: async () => [] };
  await new SecretQuestions().check(call, named, history as never, trusting);
  expect(named.output).toMatch(/^Password: \[/);
  expect(ask).toHaveBeenCalledOnce();
  // A message that speaks of codes lifts the refusal far enough to ask once more, even with a new
  // object; the answer is still no.
  history.push(...(said("You may see the codes") as object[]));
  await read(new SecretQuestions(), "PIN: 9034", history);
  expect(ask).toHaveBeenCalledTimes(2);
});

it("takes an agreement for what was shown, also after a restart", async () => {
  const ask = vi.fn(async () => ({ allow: true }));
  const findSecrets = vi.fn(findAll);
  const read = async (output: string) => {
    // An earlier result as a reading tool numbers its lines, with two values in the clear. The
    // numbers must not keep the same line from being recognised when it is read without them.
    const told = [kept("a", "1: Safe: 4821\n2: Mondsee2019")];
    await new SecretQuestions().check(call, { output }, told as never, { ask, findSecrets });
    // Emptying the list of calls with splice gives each read its own excerpts.
    return findSecrets.mock.calls.splice(0).map(([excerpt]) => excerpt);
  };
  expect(await read("Safe: 4821")).toEqual([]);
  // The same four digits below another name are a new case, since what was shown was the code of
  // the safe and not that of a gate.
  expect(await read("Gate: 4821")).toEqual(["Gate: ⟦1 0000⟧"]);
  // A folder may have been listed there.
  expect(await read("Netflix\nMondsee2019")).toEqual(["Netflix\n⟦1 Aaaaaaa0000⟧"]);
  // One question each for the gate and for Netflix. The line that had been shown word for word led
  // to none.
  expect(ask).toHaveBeenCalledTimes(2);
});

it("asks no model about the names of files and packages, nor about what the call itself says", async () => {
  const directory = folderForTest();
  // The slash makes this a file in a subfolder, so names have to be recognised below the top
  // folder too. That subfolder must exist before the files are written.
  const letter = "Corvin estate/2026-12-09 Hatherly's, collecting the furniture.pdf";
  const names = ["Angebot_2024-05-01_KRÄMER (1).txt", "Anna wedding.mp4", letter, "Netflix Sommer2019"];
  mkdirSync(path.join(directory, "Corvin estate"));
  for (const name of names) writeFileSync(path.join(directory, name), "");
  // The scratch folder of a conversation.
  mkdirSync(path.join(directory, ".tovix-work/11b1ba"), { recursive: true });
  mkdirSync(path.join(directory, "node_modules/@types/better-sqlite3"), { recursive: true });
  const findSecrets = vi.fn(findAll);
  // The branch name ends in a number and comes back in the output. Standing in the call is what
  // makes it known.
  const args = { command: "ls; git push -u origin fix/invoice-404" };
  // Takes the first three names and leaves out the fourth, which looks like a password and is
  // tried separately below.
  const output = `${names.slice(0, 3).join("\n")}\n11b1ba\n+    "@types/better-sqlite3": "^12.11.1"\n * [new branch] fix/invoice-404 -> fix/invoice-404`;
  const deciders = { ask: async () => ({ allow: false }), findSecrets };
  await new SecretQuestions().check({ ...call, args, directory }, { output }, [], deciders);
  expect(findSecrets).not.toHaveBeenCalled();
  const list = { output: "# private\n2027/kept-private-by-the-user" };
  await new SecretQuestions().check({ ...call, directory }, list, [], deciders);
  expect(findSecrets).not.toHaveBeenCalled();
  // Netflix Sommer2019 is the name of a real file here, yet its second word is hidden, because the
  // line also reads as a service with its password. Anna wedding.mp4 stays, even right behind a
  // hidden value.
  const notes = { output: "Netflix Sommer2019\nHafen77see Anna wedding.mp4" };
  await new SecretQuestions().check({ ...call, directory }, notes, [], deciders);
  expect(notes.output).toMatch(/^Netflix \[.*\]\n\[.*\] Anna wedding.mp4/);
});

it("asks no model about the words with which a tool says what it has written", async () => {
  const findSecrets = vi.fn(findAll);
  // The patch speaks of a PIN, and the output repeats just the name of the patched file. Words of
  // the call must not turn the tool's report into something to ask about.
  const args = { patchText: "*** Update File: till.py\n+# The refund PIN stands in notes.md\n+pin = ask()" };
  const output = "Success. Updated the following files:\nM till.py";
  const deciders = { ask: async () => ({ allow: false }), findSecrets };
  await new SecretQuestions().check({ ...call, args }, { output }, [], deciders);
  expect(findSecrets).not.toHaveBeenCalled();
  // A check of the file may print a line that the model has never seen.
  const checked = { output: `${output}\nline 1: API_KEY=${KEY}` };
  // The report is the same, but a line follows that the patch doesn't contain. The exception
  // covers what the tool says of its own work and not whatever is printed after it.
  await new SecretQuestions().check({ ...call, args }, checked, [], deciders);
  expect(checked.output).not.toContain(KEY);
});

it("asks no model about our own note on what was left out of a result", async () => {
  const findSecrets = vi.fn(findAll);
  const file = "/home/ann/tovix-workbench/opencode-shared/data/opencode/tool-output/whole.txt";
  // Built with cutNotice itself, so the case keeps to the wording and the numbers that the notice
  // really has, with headings around it as in a shortened text.
  const output = `# 6. Transport\n\n${cutNotice(264_028, file, [136, 1510])}\n\n# 59. Transport`;
  await new SecretQuestions().check(call, { output }, [], {
    ask: async () => ({ allow: false }),
    findSecrets,
  });
  expect(findSecrets).not.toHaveBeenCalled();
});

it("asks no model about what the repository has a name for", async () => {
  const directory = folderForTest();
  // Splits its words at spaces, so no argument may contain one. Name and address are passed along
  // because a commit fails on a machine where git has none configured.
  const git = (words: string) =>
    execFileSync("git", ["-c", "user.name=me", "-c", "user.email=me@example.com", ...words.split(" ")], {
      cwd: directory,
      encoding: "utf8",
    }).trim();
  git("init -q -b hotfix/2.3.1");
  git("commit -q --allow-empty -m first");
  // Needs the commit made just before: in an empty repository HEAD points to nothing yet.
  const commit = git("rev-parse HEAD");
  const findSecrets = vi.fn(findAll);
  const read = async (output: string) => {
    const result = { output };
    const args = { command: "git branch; git stash drop" };
    const deciders = { ask: async () => ({ allow: false }), findSecrets };
    await new SecretQuestions().check({ ...call, args, directory }, result, [], deciders);
    return result.output;
  };
  // Shortened names count as well, here the first 7 and the first 8 characters of the same commit.
  const short = `${commit.slice(0, 7)} Keep all money code in one module\n${commit.slice(0, 8)} Merge`;
  const own = `* hotfix/2.3.1\n+${commit} tides\nDropped refs/stash@{0} (${commit})\n${short}`;
  expect(await read(own)).toBe(own);
  expect(findSecrets).not.toHaveBeenCalled();
  // The same characters in reverse order look just like a commit, but the repository has none of
  // that name. So it is the lookup that settles the value, not its form or the words around it.
  const foreign = [...commit].reverse().join("");
  expect(await read(`Dropped refs/stash@{0} (${foreign})`)).not.toContain(foreign);
});

// These rows hold numbers and mixed codes that could pass for secrets by their form, but no name
// or neighbour says that they open anything. The file name goes along as the source of the read.
it.each([
  ["letter.docx", "ORWELL HEATING Unit 4, Felaw Yard | 01473 496 0112 | Gas Safe 514 882"],
  ["boiler.md", "Combination boiler: Ariston 30 kW, 2 years old\nSki pass: 240 EUR\nWi-Fi: free"],
  ["Passengers.xlsx", "| Hannah Stonehouse | born 1831 | C01X0006H |\n| Hannah | 1824 |"],
  ["sort.py", "3 IMG_4022 (1).JPG\nInvoice_2031 final.pdf\nhash: '5ad0159f86d081884c7d659a2feaa0c5'"],
  ["prices.csv", "Code,Item,Price\nBSN-55,Basin,550\nRE 2617 Netze"],
])(
  "shows what in %s is only a guess where no model can judge it, also after a refusal",
  async (name, output) => {
    const questions = new SecretQuestions();
    await readWith(questions, async () => ({ allow: false }));
    const ask = vi.fn();
    const result = { output };
    const source = { ...call, args: { filePath: name } };
    // Null says that no model can judge, whereas an empty list would say that it found nothing.
    // The text has to come through unchanged in spite of the earlier refusal.
    await questions.check(source, result, [], { ask, findSecrets: async () => null });
    expect(result.output).toBe(output);
    expect(ask).not.toHaveBeenCalled();
  },
);

// The third column is what the user gets to read. It keeps the remark behind a value, drops the
// outer bars of a table row and the quotes of JSON, and joins a name with the value in the line
// below it. Gate 3 is missing there, as it looks like no secret by itself.
it.each([
  ["notes.txt", "Gate 3\nPIN: 4821 (Anna)\nPassword (new): winter", ["PIN: … (Anna)", "Password (new): …"]],
  [".env", "MAIL_PW=Hafen7\nADMIN_TOKEN=opensesame", ["MAIL_PW=…", "ADMIN_TOKEN=…"]],
  ["a.yml", "url: postgres://shop:Kx9vT2pQ@db/shop", ["url: postgres://shop:…@db/shop"]],
  ["Passwords.xlsx", "| Netflix | Mondsee2019 |", ["Netflix | …"]],
  ["a.json", '{"user":"kai","password":"Segel boot 42"}', ["password: …"]],
  ["a.txt", "WLAN-Schlüssel\n3829 1746 5029", ["WLAN-Schlüssel: …"]],
  ["a.txt", "Kx9vT2pQ7mLb4TzPf8WnC3sYj", ["…"]],
])(
  "asks about what in %s looks like a secret by itself, with its lines, where no model can judge it",
  async (name, output, lines) => {
    const ask = vi.fn(async () => ({ allow: false }));
    const source = { ...call, args: { filePath: name } };
    await new SecretQuestions().check(source, { output }, [], { ask, findSecrets: async () => null });
    expect(ask.mock.calls).toEqual([[lines]]);
  },
);

it("asks again once the user follows the model's sentence about passwords, in any language", async () => {
  const questions = new SecretQuestions();
  const ask = vi.fn(async () => ({ allow: false }));
  const read = async (answer: string, text: string) => {
    // Wraps the user's words as a request is sent, with an introduction before and attachments
    // after them. The answer has to be found inside, or ja would not be the whole of what the user
    // said.
    const request = `${openingLayerTag(USER_LAYER)}\nIntro.\n\n${text}\n</tovix_layer>\n\n[Attachments]`;
    const told = [
      { info: { id: "a", role: "assistant" }, parts: [{ type: "text", text: answer }] },
      { info: { id: text, role: "user" }, parts: [{ type: "text", text: request }] },
    ] as never;
    // Cleared before each read, so the returned number counts the questions of that read alone,
    // while the refusal itself stays in the object.
    ask.mockClear();
    await questions.check(call, { output: FILE }, told, whoAsks(ask));
    return ask.mock.calls.length;
  };
  expect(await read("", "Hallo")).toBe(1);
  // The answer mentions passwords but quotes no sentence to write, and the user goes on to
  // something else, so the refusal stands. In the next read a quoted sentence precedes the ja, and
  // that counts as following it.
  expect(await read("Die Passwörter sah ich nicht.", "Und die Zone?")).toBe(0);
  expect(await read("Schreib „Du darfst die Passwörter sehen“.", "ja")).toBe(1);
  expect(await read("Scríobh “Tá cead agat”.", "Agus an t-am?")).toBe(0);
  // The user repeats the quoted sentence with a small first letter and another sign at its end.
  // That is enough in a language whose word for password appears nowhere in it.
  expect(await read("Scríobh “Tá cead agat”.", "tá cead agat!")).toBe(1);
});

it("hides what nobody can be asked about", async () => {
  // ask fails instead of refusing. The value has to be hidden then as well, and the question must
  // not be tried a second time.
  const lost = vi.fn().mockRejectedValue(new Error("no host"));
  expect((await readWith(new SecretQuestions(), lost)).output).not.toContain(KEY);
  expect(lost).toHaveBeenCalledOnce();
});

it("hides what was refused wherever it stands, and asks about a value that had slipped through", async () => {
  const questions = new SecretQuestions();
  const password = "Hafen-7731";
  const code = { output: `connect("${password}")` };
  // A result from before, in which the value stood openly as an argument of a call. It must not
  // count as agreed to, so the setting that names it still leads to a question.
  const messages = [
    { info: {}, parts: [{ type: "tool", state: { status: "completed", input: {}, ...code } }] },
  ];
  const ask = vi.fn(async () => ({ allow: false }));
  const env = { output: `SMTP_PASSWORD=${password}` };
  await questions.check(call, env, messages as never, whoAsks(ask));
  expect(ask).toHaveBeenCalledOnce();
  // No messages are passed this time, so the hiding can come only from what the object remembers
  // of the refusal.
  await questions.check(call, code, [], whoAsks(ask));
  expect(env.output + code.output).not.toContain(password);
  expect(ask).toHaveBeenCalledOnce();
});

it("knows again in the next turn what was refused, wherever it stands, and asks about no part of what was allowed", async () => {
  const questions = new SecretQuestions();
  const findSecrets = vi.fn(findAll);
  // The first question is refused and the second allowed. read looks at the number of answers left
  // to choose the message, so it says Hi before the first and speaks of the password after it.
  const answers = [false, true];
  const ask = vi.fn(async () => ({ allow: answers.shift() === true }));
  const read = async (output: string) => {
    const result = { output };
    await questions.check(call, result, said(answers.length > 1 ? "Hi" : "Look at the password"), {
      ...{ ask, findSecrets },
    });
    return result.output;
  };
  await read("Bank: sami@shop-1975x");
  questions.turnEnds("s");
  const code = "We wrote down that the bank is opened by (sami@shop-1975x) and nothing else so far.";
  expect(await read(code)).toBe(code);
  // This value is the end of the allowed one, so it needs no third question.
  expect(await read("Bank: shop-1975x")).toBe("Bank: shop-1975x");
  // Both questions show the same line. The second is asked while a plain sentence is read, but the
  // user sees the line in which the value was first found.
  expect(ask.mock.calls).toEqual([[["Bank: …"]], [["Bank: …"]]]);
});

/**
 * Two codes in plain prose, each right behind the words that say what it opens. They are refused
 * here first and then looked for in other surroundings.
 */
const NOTE = "Emptied on Fridays.\n\nBin store door code 8846. Back gate code 2291.";

it.each([
  ["below a list of settings", `a = [];\nb();\nc = {};\nrun();\n${NOTE.replaceAll(". ", ";\n")}`],
  ["in a program's words", `codes = { bin: 8846, gate: 2291 };\nopen(codes);\nclose(codes);`],
  ["in a table of another file", "Where,Opens with\nBin store,8846\nYard,2291\nRoof,1203\nShed,1204"],
])("hides a code again %s, also when no model can judge it there", async (_where, output) => {
  // Once with a model that marks everything and once with none that can judge. A new object for
  // each round keeps the first from helping the second.
  for (const again of [findAll, async () => null]) {
    const questions = new SecretQuestions();
    const read = async (output: string, findSecrets: Deciders["findSecrets"]) => {
      const result = { output };
      await questions.check(call, result, [], { ask: async () => ({ allow: false }), findSecrets });
      return result.output;
    };
    expect(await read(NOTE, findAll)).not.toMatch(/8846|2291/);
    expect(await read(output, again)).not.toMatch(/8846|2291/);
  }
});

it("shows a number that opens a door elsewhere where a model takes it for a price, and asks it once", async () => {
  const questions = new SecretQuestions();
  // Takes both marks for secrets where the excerpt speaks of a code and nothing otherwise. The
  // price list has no such word, so its 2291 is judged harmless although the same digits were
  // refused as the code of a gate.
  const findSecrets = vi.fn(async (excerpt: string) => (excerpt.includes("code") ? [1, 2] : []));
  const read = async (output: string) => {
    const result = { output };
    await questions.check(call, result, [], { ask: async () => ({ allow: false }), findSecrets });
    return result.output;
  };
  await read(NOTE);
  const prices = "Item,Price\nChairs,2291\nTables,2290\nLamps,310";
  expect([await read(prices), await read(prices)]).toEqual([prices, prices]);
  // Leaves out the excerpt of the note. One remains for two reads of the prices, and it still
  // masks the number, since it equals a refused value.
  expect(excerptsOf(findSecrets).slice(1)).toEqual([expect.stringContaining("Chairs,⟦1 0000⟧")]);
});

it("hides a refused word in all of the same result, and shows no model where it stands once more", async () => {
  const findSecrets = vi.fn(findAll);
  const result = { output: "password: winter\nOur cat is called winter, as in winterly. winter@shop.test" };
  await new SecretQuestions().check(call, result, [], { ask: async () => ({ allow: false }), findSecrets });
  // The backreference demands the very same sign in the second line as behind the password. The
  // word is hidden as a whole word, so winterly stays.
  expect(result.output).toMatch(/^password: (\[.*?\])\nOur cat is called \1, as in winterly/);
  // Here the word comes before the line that reveals it, so masking must not depend on the order
  // of the lines.
  await new SecretQuestions().check(call, { output: "We like winter\npassword: winter" }, [], {
    ask: async () => ({ allow: false }),
    findSecrets,
  });
  expect(findSecrets.mock.calls.flat().join()).not.toMatch(/\bwinter\b/);
});

it("asks no model again about a customer's number that it found harmless in another selection of columns", async () => {
  const questions = new SecretQuestions();
  const findSecrets = vi.fn(async () => []);
  // The number stands behind a name, at the start of a row and behind a colon. The model's first
  // answer has to hold for the value itself, not for the line in which it stood.
  for (const output of ["Metro;Graz;K-3Q6B2M9X", "K-3Q6B2M9X;offen", "Metro: K-3Q6B2M9X"])
    await questions.check(call, { output }, [], { ask: vi.fn(), findSecrets });
  expect(findSecrets).toHaveBeenCalledOnce();
});

it.each([
  ["Yuki_07", "Guest", "Steam: Yuki_07"],
  ["HM-X7K2P9", "Code", "Password: HM-X7K2P9"],
  ["DR-SH6", "Goods", "door code: DR-SH6"],
])(
  "asks no model again about %s in other columns of the same file, but where it may open something",
  async (value, heading, line) => {
    const questions = new SecretQuestions();
    const findSecrets = vi.fn(async () => []);
    const read = async (command: string, output: string) => {
      findSecrets.mockClear();
      // The command is all that tells where the output comes from.
      await questions.check({ ...call, args: { command } }, { output }, [], { ask: vi.fn(), findSecrets });
      return findSecrets.mock.calls.length;
    };
    expect(await read("extract 'Orders 2026.xlsx'", `| Day | ${heading} |\n| 5 May | ${value} |`)).toBe(1);
    // Another program and another path, but the same file name, so the columns count as those of
    // the same file and the earlier answer holds. The last line names something that the value may
    // open and needs a new answer.
    expect(await read("node sums.cjs 'x/Orders 2026.xlsx'", `ann@gmx.test ${value}`)).toBe(0);
    expect(await read("cat notes.txt", line)).toBe(1);
  },
);

it("asks no model again about what it would be shown in the same way, unless something opens a lock beside it", async () => {
  const questions = new SecretQuestions();
  const findSecrets = vi.fn<Deciders["findSecrets"]>(async () => []);
  const read = async (output: string) => {
    const result = { output };
    await questions.check(call, result, [], { ask: async () => ({ allow: false }), findSecrets });
    return result.output;
  };
  // The three receipts differ in their digits alone and look the same in an excerpt, so one answer
  // serves them all.
  for (const number of [5012, 5034, 5077]) await read(`Receipt: ${number}\nTotal: 12.50`);
  expect(findSecrets).toHaveBeenCalledOnce();
  // The bookings before it are others each month.
  for (const month of ["Jan;Ann", "Feb;Bob"])
    await read(`${month}\n12.03.2026;Sport Lindner;DE73500105170000055432;RE: 2617, Netze;-47,84;EUR`);
  expect(findSecrets).toHaveBeenCalledTimes(2);
  // The tables differ in one heading, and that heading says whether 4711 is an article or opens a
  // door. Both have to be asked about, which brings the number of questions from two to four.
  for (const heading of ["Artikelcode", "Türcode"])
    await read(
      `| Raum | Lage | Bett | Bad | Blick | Etage | ${heading} |\n| Eins | Nord | Doppel | Dusche | Hof | drei | 4711 |`,
    );
  expect(findSecrets).toHaveBeenCalledTimes(4);
  findSecrets.mockResolvedValue([1, 2]);
  // A receipt with four digits was harmless above, but beside the combination of a safe it is
  // asked about again, and here the model takes both marks.
  expect(await read("Safe: 17-45-03\nReceipt: 4711")).toMatch(/^Safe: \[.*\]\nReceipt: \[/);
});

it("asks about what stands beside a code, but not beside something harmless", async () => {
  const questions = new SecretQuestions();
  const findSecrets = vi.fn(async () => []);
  const read = async (output: string, told: string) => {
    findSecrets.mockClear();
    await questions.check(call, { output }, said(told), { ask: vi.fn(), findSecrets });
    return findSecrets.mock.calls.length;
  };
  // The user has told the voucher, and it opens nothing, so the number in the next line is no
  // reason to ask.
  expect(await read("voucher: SPRING10\nmembers 180", "The voucher is SPRING10")).toBe(0);
  expect(await read('"name": "Earl Grey 100 g", "slug": "earl-grey-100-g"\nmembers 180', "")).toBe(0);
  // The user has told this code too, but it belongs to a garage. What stands beside it may open
  // something as well, so the model has to look at the 512.
  expect(await read("Garage: 4711\nBike 512", "The garage has 4711 now")).toBe(1);
});

it("names what may be harmless in every conversation, a code only in the same file and lines, and no password", async () => {
  // Returns the second argument of findSecrets, by which a value can be recognised elsewhere
  // without being shown. The session differs for each file and text, so equal results don't come
  // from a shared conversation.
  const digests = async (filePath: string, output: string) => {
    const findSecrets = vi.fn(async (_excerpt: string, _values: readonly string[]) => []);
    const read = { sessionID: filePath + output, args: { filePath } };
    await new SecretQuestions().check(read, { output }, [], { ask: vi.fn(), findSecrets });
    return findSecrets.mock.calls.flatMap(([, values]) => values);
  };
  const known = await digests("a.py", 'voucher = "SPRING10"');
  expect(known).toHaveLength(1);
  expect(await digests("b.sql", "('SPRING10', 20)")).toEqual(known);
  // A code of a gate and a word behind Wi-Fi. The second is the voucher from above, and yet it
  // gets another name here, because it may open something.
  for (const line of ["Gate: 4711", "Wi-Fi: SPRING10"]) {
    const first = await digests("a.txt", line);
    expect(first).toHaveLength(1);
    expect(await digests("a.txt", line)).toEqual(first);
    expect([known, first]).not.toContainEqual(await digests("b.txt", line));
    // One more line above is enough to change the name, so an answer about a code holds for
    // exactly these lines in this file.
    expect(first).not.toEqual(await digests("a.txt", `Prices\n${line}`));
  }
  // With a password in the text the list is empty, even for the gate above it.
  expect(await digests("a.txt", "Gate: 4711\npassword: winter")).toEqual([]);
});

it("takes no other value for harmless where one was known to be so from another conversation", async () => {
  const questions = new SecretQuestions();
  // Answers with a word instead of marks: this very value is known to be harmless. Unlike an empty
  // list, that says nothing about others of the same form, so WINTER20 needs its own question
  // although it is masked just like SPRING10.
  const findSecrets = vi.fn<Deciders["findSecrets"]>(async () => "harmless");
  for (const output of ["Guests: SPRING10", "Guests: WINTER20", "Guests: SPRING10"])
    await questions.check(call, { output }, [], { ask: vi.fn(), findSecrets });
  // The third read repeats the first value and brings no further question.
  expect(findSecrets).toHaveBeenCalledTimes(2);
});

it("asks the model about a code that is called like a price in another file", async () => {
  const questions = new SecretQuestions();
  const findSecrets = vi.fn<Deciders["findSecrets"]>(async () => []);
  const read = async (filePath: string, output: string) => {
    const result = { output };
    const deciders = { ask: async () => ({ allow: false }), findSecrets };
    await questions.check({ ...call, args: { filePath } }, result, [], deciders);
    return result.output;
  };
  await read("Umbau.txt", "Garage: 8500\nTor: 2400");
  findSecrets.mockResolvedValue([1, 2]);
  // Masked, these lines look exactly like those of the first file. The answer given there must not
  // settle them, since in a list of codes the same words mean something else.
  expect(await read("Codes.txt", "Garage: 4711\nTor: 2580")).toMatch(/^Garage: \[.*\]\nTor: \[/);
});

it("knows a plain word again where only its line is read", async () => {
  const questions = new SecretQuestions();
  const read = async (output: string) => {
    const result = { output };
    await questions.check(
      call,
      result,
      [],
      whoAsks(async () => ({ allow: false })),
    );
    return result.output;
  };
  expect(await read("password: winter")).not.toContain("winter");
  // Without its line, winter would be a word like any other. Behind its name it has to be
  // recognised after the end of the turn too.
  questions.turnEnds("s");
  expect(await read("password: winter")).not.toContain("winter");
});

it("hides what a stopped command had printed, and lets no call write the sign for a hidden value", async () => {
  const questions = new SecretQuestions();
  // A stopped command keeps what it had printed in metadata.output rather than in an output of its
  // own.
  const state = {
    status: "error",
    input: call.args,
    metadata: { interrupted: true, output: `${FILE}\nRows: 1550` },
  };
  // Returns nothing to wait for and takes no deciders, so it hides at once what looks like a
  // secret by itself and leaves the number of rows.
  questions.hideInStopped({ sessionID: "s", state } as unknown as ToolPart);
  expect(state.metadata.output).toMatch(/^API_KEY=\[.*\]\nZONE=Europe\/Berlin\nRows: 1550$/);
  // The model would copy the sign from what it was shown. Written to a file, it would replace the
  // real value, so the call has to fail.
  const args = { content: state.metadata.output };
  expect(() => questions.refuseHiddenValues({ sessionID: "s", args })).toThrow("not shown");
});

it("lets no file be written anew without the values that the model was not shown", async () => {
  const questions = new SecretQuestions();
  const filePath = path.join(folderForTest(), ".env");
  writeFileSync(filePath, FILE);
  // Checks a planned write without carrying it out, so the file keeps its key through the whole
  // case.
  const write = (content: string) =>
    questions.refuseHiddenValues({ sessionID: "s", args: { filePath, content } });
  // Allowed at first: the key is missing from the new content, but nothing has been hidden from
  // the model yet.
  write("API_KEY=\nZONE=Asia/Tokyo");
  await readWith(questions, async () => ({ allow: false }));
  expect(() => write("API_KEY=\nZONE=Asia/Tokyo")).toThrow("not shown");
  // Once the user has agreed, the model has seen the value, and leaving it out is its own
  // decision. The last write may therefore drop the whole line.
  await readWith(questions, async () => ({ allow: true }), "Take the password from there");
  write("ZONE=Asia/Tokyo");
});

it("lets a letter be written anew in which a password is a word like any other", async () => {
  const questions = new SecretQuestions();
  const refuse = whoAsks(async () => ({ allow: false }));
  await questions.check(call, { output: `API_KEY=${KEY}\npassword: winter` }, [], refuse);
  const filePath = path.join(folderForTest(), "trip.md");
  // The file has to exist first, because the check compares the new content with what stands there
  // now. It contains the refused word, but not as a password.
  writeFileSync(filePath, "We travel in winter.");
  questions.refuseHiddenValues({ sessionID: "s", args: { filePath, content: "We travel in May." } });
  // Nor is anything lost that was never hidden: the model may have written this key itself.
  writeFileSync(filePath, "key: ghp_R7kQ2mX9vLb4TzPf8WnC3sYj");
  questions.refuseHiddenValues({ sessionID: "s", args: { filePath, content: "key: none" } });
});

it("leaves the record of a tool server one that can be read", async () => {
  // The key stands inside a string and pin is a bare number. A sign put in place of the number
  // without quotes, or a note added behind the record, would make JSON.parse fail below.
  const record = { jobId: "j", status: "failed", log: `API_KEY=${KEY}`, pin: 4821 };
  // A tool server answers with a list of content parts and has no output, so check has to find the
  // text in this form too.
  const result = { content: [{ type: "text", text: JSON.stringify(record) }] };
  await new SecretQuestions().check(
    call,
    result,
    [],
    whoAsks(async () => ({ allow: false })),
  );
  expect(JSON.parse(result.content[0]?.text ?? "")).toMatchObject({
    jobId: "j",
    status: "failed",
    log: expect.not.stringContaining(KEY),
  });
});
