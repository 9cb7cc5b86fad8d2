/** The page of the bench: the page halves of the services, linked through two functions that the bench adds. */
import type { PageLink } from "../../internal.ts";
import { installPageServices, type PageServices } from "../../page/services/index.ts";

type Handler = (...args: unknown[]) => unknown;

declare global {
  /** Added by the bench: calls the main half. */
  var callMain: (name: string, args: unknown[]) => Promise<unknown>;
  /** Called by the bench for each call of the main half. */
  var answerMain: (name: string, args: unknown[]) => Promise<unknown>;
  var services: PageServices;
}

const handlers = new Map<string, Handler>();
const link: PageLink = {
  call: (name, ...args) => globalThis.callMain(name, args),
  handle: (name, handler) => void handlers.set(name, handler),
};

globalThis.answerMain = async (name, args) => {
  const handler = handlers.get(name);
  if (!handler) throw new Error(`The page does not answer ${name}.`);
  return handler(...args);
};
globalThis.services = installPageServices(link);
