/** What the main process answers, by member. It stands before the page's modules, which ask it from the start. */
export const answers: Record<string, (...values: unknown[]) => unknown> = {};

globalThis.assistantClient = new Proxy(globalThis.assistantClient, {
  get(silent, name) {
    const answer = answers[String(name)];
    return answer ? async (...values: unknown[]) => answer(...values) : Reflect.get(silent, name);
  },
});
