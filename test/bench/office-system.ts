/*
 * Serves a small ticket application on a free loopback port and keeps every request it has read
 * for later inspection. `receive` parses a request and attaches a session, the server logs it,
 * `answerTo` checks the login and picks the handler, and the result goes out as HTML or JSON.
 * Handlers work on the tickets, customers and sessions of one `startOfficeSystem` call, so changes
 * last from request to request but do not reach another instance. The pages fetch their data by
 * script, so one page view leads to further logged requests.
 */
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { createServer, type IncomingHttpHeaders, type IncomingMessage } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import { fieldsOf, type LooseRecord, parseJson, textOf } from "../../src/shared/values/index.ts";
import type { StorageState } from "../../src/shared/web-systems/index.ts";

/**
 * The spaces and the ampersand survive a form only if it is encoded properly: a bare "&" would end
 * the field.
 */
export const OFFICE_LOGIN = { username: "ann", password: "correct horse & battery" };

export interface OfficeRequest {
  /** "METHOD /path". */
  readonly route: string;
  readonly url: string;
  /**
   * Of a name that occurs twice, the last value stays.
   */
  readonly query: Record<string, string>;
  readonly headers: IncomingHttpHeaders;
  /** Of a form or of a JSON object. */
  readonly body: LooseRecord;
  /** The body as it came. */
  readonly sent: string;
  /**
   * This is the live session, not a copy, so a later logout also shows in requests logged before
   * it.
   */
  readonly session: Session;
}

/** A text or bytes are sent as HTML, and anything else as JSON. "cut" drops the connection. */
export type OfficeAnswer = { status?: number; headers?: Record<string, string>; body?: unknown } | "cut";
export type OfficeRoutes = Record<string, (request: OfficeRequest) => OfficeAnswer | Promise<OfficeAnswer>>;

/**
 * The id serves both as the value of the `sid` cookie and as the bearer token.
 */
interface Session {
  readonly id: string;
  readonly csrfToken: string;
  signedIn: boolean;
}

interface OfficeOptions {
  /** More routes, or others in place of the usual ones. All but those of `OPEN_ROUTES` need a login. */
  readonly routes?: OfficeRoutes;
  /** "/api/" takes only a bearer token, which pages keep in session storage, and answers 401 without one. */
  readonly tokenInHeader?: boolean;
}

/**
 * The sign-in page has to be here, since anonymous requests are redirected to it and would
 * otherwise go round in circles.
 */
const OPEN_ROUTES = ["GET /login", "POST /login", "POST /api/login"];

/**
 * Browsers follow a 302 after a POST with a GET, which is how a saved form ends on the list.
 */
export const redirectTo = (location: string, status = 302) => ({ status, headers: { location } });

/**
 * `main` is put in as HTML. The navigation holds the logout link, so a client that follows every
 * link of a page ends its own login.
 */
export const officePage = (title: string, main: string) => ({
  body: `<!doctype html><meta charset="utf-8"><title>${title}</title>
    <nav><a href="/">Home</a> <a href="/tickets">Tickets</a> <a href="/tickets/new">Create ticket</a>
    <a href="/customers">Customers</a> <a href="/logout.do">Leave</a></nav><main><h1>${title}</h1>${main}</main>`,
});

/**
 * The hidden token belongs to one session, so the form works only if the cookie sent along with it
 * comes back too.
 */
const loginPage = ({ csrfToken }: Session) => ({
  body: `<!doctype html><title>Sign in</title><form method="post" action="/login">
    <input type="hidden" name="csrf" value="${csrfToken}"><label>User <input name="username"></label>
    <label>Password <input type="password" name="password"></label><button>Sign in</button></form>`,
});

/**
 * A small ticket system that logs every request. It has the habits of real ones: an anonymous cookie, a login that
 * sets its cookie on a redirect, an expired login that is sent to the sign-in page, and a delete that is a plain link.
 */
export async function startOfficeSystem({ routes = {}, tokenInHeader = false }: OfficeOptions = {}) {
  const requests: OfficeRequest[] = [];
  const sessions = new Map<string, Session>();
  // The same array is handed to the caller, who therefore sees tickets come and go.
  const tickets = [
    { id: 1, title: "Printer is out of toner", status: "open" },
    { id: 2, title: "New badge for Omar", status: "closed" },
    { id: 3, title: "会议室投影仪故障", status: "open" },
  ];
  const customers = [{ id: 7, customerName: "Harbour Foods" }];

  function openSession(signedIn: boolean): Session {
    const session = { id: randomUUID(), csrfToken: randomUUID(), signedIn };
    sessions.set(session.id, session);
    return session;
  }
  // `HttpOnly` hides the cookie from page scripts, so pages that need a token get the id written
  // into their script.
  const cookieOf = ({ id }: Session) => ({ "set-cookie": `sid=${id}; Path=/; HttpOnly` });
  const knows = ({ username, password }: LooseRecord) =>
    username === OFFICE_LOGIN.username && password === OFFICE_LOGIN.password;
  const withStatus = (status: unknown) => tickets.filter((ticket) => !status || ticket.status === status);
  function addTicket(title: unknown) {
    // The new id is one above that of the last ticket, or 1 in an empty list. The first ticket
    // added is 4; if 3 is deleted before that, it is 3 again.
    tickets.push({ id: (tickets.at(-1)?.id ?? 0) + 1, title: textOf(title), status: "open" });
    return tickets.at(-1);
  }
  function removeTicket(id: unknown) {
    // Ids arrive as text from a query or a path, so they are compared as text. A missing or
    // unknown one removes nothing.
    const index = tickets.findIndex((ticket) => String(ticket.id) === id);
    if (index >= 0) tickets.splice(index, 1);
  }
  // `options` is JavaScript source that is pasted into the fetch options, not an object. The token
  // is stored only where none exists, so a tab keeps the one it already has, even after that
  // session has expired.
  const callFromPage = ({ id }: Session, url: string, options = "") => `<pre id="data"></pre><script>
    ${tokenInHeader ? `sessionStorage.token ??= "${id}";` : ""}
    const headers = { "content-type": "application/json" };
    if (sessionStorage.token) headers.authorization = "Bearer " + sessionStorage.token;
    fetch("${url}", { headers, ${options} }).then((answer) => answer.text()).then((text) => (data.textContent = text));
    </script>`;

  // `routes` is spread in last, so an entry of the caller replaces the one with the same key. A
  // good login opens a new session and leaves the anonymous one as it was; a failed form login
  // shows the form again with status 200.
  const allRoutes: OfficeRoutes = {
    "GET /login": ({ session }) => ({ ...loginPage(session), headers: cookieOf(session) }),
    "POST /login": ({ body, session }) =>
      knows(body) && body.csrf === session.csrfToken
        ? { status: 302, headers: { location: "/", ...cookieOf(openSession(true)) } }
        : { ...loginPage(session), headers: cookieOf(session) },
    "POST /api/login": ({ body }) =>
      knows(body) ? { headers: cookieOf(openSession(true)), body: { ok: true } } : { status: 401 },
    "GET /logout.do": ({ session }) => {
      // The session stays known and keeps its form token; it only counts as anonymous from now on.
      session.signedIn = false;
      return redirectTo("/login");
    },
    "GET /": ({ session }) => officePage("Office", callFromPage(session, "/api/tickets?status=open")),
    "GET /tickets": ({ session }) => {
      const rows = tickets.map(
        ({ id, title }) => `<tr><td>${title}</td><td><a href="/tickets/del?id=${id}">×</a></td></tr>`,
      );
      const table = `<table><thead><tr><th>Title</th><th></th></tr></thead><tbody>${rows.join("")}</tbody></table>`;
      return officePage("Tickets", table + callFromPage(session, "/api/tickets?pageNo=1&pageSize=20"));
    },
    "GET /tickets/new": ({ session }) =>
      officePage(
        "New ticket",
        `<form method="post" action="/tickets"><input type="hidden" name="csrf" value="${session.csrfToken}">
          <label>Title <input name="title" required></label><button>Save</button></form>`,
      ),
    "POST /tickets": ({ body, session }) => {
      // A form that was loaded under another session, such as before a new login, carries the
      // wrong token and ends here.
      if (body.csrf !== session.csrfToken) return { status: 422, body: "Invalid form token" };
      addTicket(body.title);
      return redirectTo("/tickets");
    },
    "GET /tickets/del": ({ query }) => {
      removeTicket(query.id);
      return redirectTo("/tickets");
    },
    "GET /customers": ({ session }) =>
      officePage(
        "Customers",
        callFromPage(session, "/api/customers/query", `method: "POST", body: '{"customerName":""}'`),
      ),
    "GET /api/tickets": ({ query: { status, pageNo = "1", pageSize = "20" } }) => {
      // Pages count from 1, and `total` counts the matches before paging. With three tickets,
      // `pageNo=2&pageSize=2` skips two and returns the third, with a total of 3.
      const [found, size] = [withStatus(status), Number(pageSize)];
      return {
        body: { items: found.slice((Number(pageNo) - 1) * size).slice(0, size), total: found.length },
      };
    },
    "POST /api/tickets": ({ body }) =>
      body.title
        ? { status: 201, body: addTicket(body.title) }
        : { status: 422, body: { error: "Title is blank" } },
    "GET /api/tickets/:id": ({ route }) => {
      // The slash belongs to the comparison: without it, a request for ticket 12 would also match
      // ticket 2.
      const ticket = tickets.find(({ id }) => route.endsWith(`/${id}`));
      return ticket ? { body: ticket } : { status: 404 };
    },
    "DELETE /api/tickets/:id": ({ route }) => {
      removeTicket(route.split("/").at(-1));
      return { status: 204 };
    },
    "POST /api/customers/query": ({ body }) => ({
      body: {
        items: customers.filter(({ customerName }) => customerName.includes(textOf(body.customerName))),
      },
    }),
    ...routes,
  };

  // The space before the path ties the match to its beginning, so "/api/" further inside a path
  // does not count.
  const needsToken = (route: string) => tokenInHeader && route.includes(" /api/");

  async function receive(incoming: IncomingMessage): Promise<OfficeRequest> {
    const { method, url = "", headers } = incoming;
    // `URL` needs an absolute address. The host is a filler, and only the path and the query are
    // used.
    const { pathname, searchParams } = new URL(url, "http://office");
    const route = `${method} ${pathname}`;
    const sent = await text(incoming);
    const isForm = headers["content-type"]?.includes("urlencoded");
    // Seven characters are the length of "Bearer " with its space. Where a token is needed the
    // cookie is not looked at, so a browser that sends only its cookie stays anonymous there.
    const id = needsToken(route)
      ? headers.authorization?.slice(7)
      : headers.cookie?.match(/\bsid=([^;]+)/)?.[1];
    // A missing, unknown or expired id gets a new anonymous session, so handlers can rely on
    // having one. The client learns its id only if the handler sends the cookie.
    return {
      route,
      url,
      headers,
      sent,
      query: Object.fromEntries(searchParams),
      body: isForm ? Object.fromEntries(new URLSearchParams(sent)) : fieldsOf(parseJson(sent)),
      session: sessions.get(id ?? "") ?? openSession(false),
    };
  }

  function answerTo(request: OfficeRequest) {
    const { route, session } = request;
    // An exact route wins, and otherwise a number at the end stands for ":id": "GET
    // /api/tickets/12" finds "GET /api/tickets/:id". The request keeps its real route, from which
    // the handlers read the number.
    const handle = allRoutes[route] ?? allRoutes[route.replace(/\/\d+$/, "/:id")];
    // This comes before the login check, so an unknown path is a 404 for anonymous clients too.
    if (!handle) return { status: 404 };
    if (session.signedIn || OPEN_ROUTES.includes(route)) return handle(request);
    // Without `tokenInHeader`, API calls are redirected to the sign-in page as well, so a script
    // receives HTML where it expects JSON.
    return needsToken(route) ? { status: 401 } : redirectTo("/login");
  }

  const server = createServer(async (incoming, response) => {
    const request = await receive(incoming);
    // Logging comes before the answer, so refused and cut requests are in the log too.
    requests.push(request);
    const answer: OfficeAnswer = await answerTo(request);
    if (answer === "cut") return void response.destroy();
    const { status = 200, headers, body = "" } = answer;
    const isHtml = typeof body === "string" || Buffer.isBuffer(body);
    // The handler's headers come last, so its own "content-type" replaces the one chosen here.
    response.writeHead(status, {
      "content-type": isHtml ? "text/html; charset=utf-8" : "application/json",
      ...headers,
    });
    response.end(isHtml ? body : JSON.stringify(body));
  }).listen(0, "127.0.0.1");
  await once(server, "listening");
  const base = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

  return {
    base,
    requests,
    tickets,
    /** The routes of all requests so far, in order. */
    log: () => requests.map(({ route }) => route),
    /** What a capture would save after a login. */
    signIn(): StorageState {
      // The session is opened directly, so no login request appears in the log. The cookie and the
      // stored token carry the same id.
      const { id } = openSession(true);
      const sessionStorage = [{ name: "token", value: id }];
      return {
        cookies: [{ name: "sid", value: id, domain: "127.0.0.1", path: "/" }],
        origins: [],
        ...(tokenInHeader && { tovixSessionStorage: [{ origin: base, sessionStorage }] }),
      };
    },
    // Clients keep their cookies and tokens, but these no longer lead to a session, so the next
    // request is anonymous.
    expireSessions: () => sessions.clear(),
    close() {
      server.close();
      // `close` alone only stops new connections, and one that is still in use would keep the
      // server open.
      server.closeAllConnections();
    },
  };
}
