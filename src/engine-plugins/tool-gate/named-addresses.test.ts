/*
 * Checks which web addresses count as named in a conversation, by passing them through
 * unnamedAddresses and comparing what comes back: an empty list means named, the address itself
 * means not named. The first table runs against one shared conversation that mixes user text,
 * assistant text and results of several tools. The second builds a conversation of one user
 * message per row, for addresses that touch or contain other scripts. The last case reads the
 * shared conversation as that of a sub-agent.
 */
import { expect, it } from "vitest";
import { markWebResult, unnamedAddresses } from "./named-addresses.ts";

type Conversation = Parameters<typeof unnamedAddresses>[1];

const message = (role: string, ...parts: object[]) =>
  ({ info: { role }, parts }) as unknown as Conversation[number];
/**
 * With isWeb, markWebResult puts its flag into state.metadata, where isFromWeb looks for it. That
 * is what separates the two bash results below: found.test carries the flag, echoed.test doesn't.
 */
function result(tool: string, output: string, input: object = {}, isWeb = false) {
  const state = { status: "completed", input, output, metadata: {} };
  if (isWeb) markWebResult(state);
  return message("assistant", { type: "tool", tool, state });
}
/**
 * Relative file paths start at workspace, so ../data/pages/1.yml becomes /data/pages/1.yml and
 * lies in pagesFolder, while /project/pages/1.yml doesn't.
 */
const sources = {
  isChild: false,
  pagesFolder: "/data/pages",
  workspace: "/work",
};

/**
 * The order of the browser results matters. The snapshot of a file: page also discards the console
 * messages after it, since the page stays current until a later result names another; the snapshot
 * of linked.test does that, so next.test counts.
 */
const conversation = [
  message("user", { type: "text", text: "Read shop.test/prices, then (https://news.test/today)." }),
  message("assistant", { type: "text", text: "I think of http://made.test/up" }),
  result("webfetch", 'See <a href="https://linked.test/a?b=1">more</a>'),
  result("bash", "http://echoed.test/secret"),
  result("bash", "https://found.test/a", {}, true),
  result("read", "https://saved.test/a", { filePath: "../data/pages/1.yml" }),
  result("read", "http://noted.test/secret", { filePath: "/project/pages/1.yml" }),
  result("playwright_browser_find", "No http://sought.test/secret here", {
    text: "http://sought.test/secret",
  }),
  result(
    "playwright_browser_snapshot",
    "### Page\n- Page URL: file:///project/a.html\nhttp://drawn.test/secret",
  ),
  result("playwright_browser_console_messages", "http://logged.test/secret"),
  result("playwright_browser_snapshot", "### Page\n- Page URL: https://linked.test/\nhttps://next.test/a"),
  result("playwright_browser_navigate", "http://written.test/secret", { url: "http://localhost:3000/" }),
];

it.each([
  ["https://www.shop.test/prices/", true],
  ["https://news.test/today#top", true],
  ["https://linked.test/a?b=1", true],
  ["https://found.test/a", true],
  ["https://saved.test/a", true],
  ["https://linked.test/a?b=secret", false],
  ["https://shop.test/prices?k=secret", false],
  // The assistant can write into its own words, into a command's output and into a page of its own.
  ["http://made.test/up", false],
  ["http://echoed.test/secret", false],
  ["http://written.test/secret", false],
  ["http://noted.test/secret", false],
  ["http://sought.test/secret", false],
  ["http://drawn.test/secret", false],
  ["http://logged.test/secret", false],
  ["https://next.test/a", true],
])("%s was named: %s", (address, wasNamed) => {
  expect(unnamedAddresses([address], conversation, sources)).toEqual(wasNamed ? [] : [address]);
});

it.each([
  ["打开https://news.test/2024，总结一下", "https://news.test/2024"],
  ["看看shop.test/list里的价格", "https://shop.test/list"],
  ["看一下「https://zh.test/wiki/北京」。", "https://zh.test/wiki/%E5%8C%97%E4%BA%AC"],
  ["افتح https://shop.test/a، ولخص", "https://shop.test/a"],
  ["Schau auf Müller-Bau.de nach", "https://www.müller-bau.de/"],
  ["Посмотри на сайте услуги.рф, что нужно", "https://услуги.рф"],
])("%s names %s, and nothing that is only written alike", (text, address) => {
  const named = [message("user", { type: "text", text })];
  // Longer variants of the named address. One with a name before the host counts only where the
  // text has that name too.
  const others = [`${address}x`, `${address}?k=secret`, address.replace("://", "://secret@")];
  others.push(address.replace(/:\/\/(?:www\.)?./, "://"), address.replace(/(?<=test|de|рф)/, ".evil.test"));
  expect(unnamedAddresses([address, ...others], named, sources)).toEqual(others);
});

it("doesn't take a sub-agent's task for the user's words", () => {
  const address = "https://shop.test/prices";
  expect(unnamedAddresses([address], conversation, { ...sources, isChild: true })).toEqual([address]);
});
