/*
 * Connects mail accounts and web logins to the engine through one bridge. The records of sent and
 * read mails are single objects shared by the mail service, the question put to the user before
 * sending and the facts given for a mail card, so all of them judge by the same history. The
 * bridge starts once the application is wired, and at the stop it closes before the mails still on
 * their way are awaited. Learning guides arrive later through a setter, and the bridge copes with
 * their absence until then.
 */
import { spellCorrespondents } from "../../../shared/addresses/index.ts";
import { wordsOfMail } from "../../../shared/turn/index.ts";
import { firstNames, textOf } from "../../../shared/values/index.ts";
import { registerConnectorHandlers } from "../../channels/index.ts";
import { createConnectorBridge, createConnectorStore, SendApprovals } from "../../connectors/index.ts";
import { findUnseen } from "../../documents/index.ts";
import { askYesOrNo, fewAtOnce } from "../../evidence/index.ts";
import { findAttachedPrivate, findBlackened, findSources } from "../../files/index.ts";
import {
  addressingOf,
  canBeSent,
  createMail,
  createMailAccountStore,
  ReadMails,
  SentMails,
} from "../../mail/index.ts";
import { askModel } from "../../models/index.ts";
import { browserProgramEnv, type EngineNeighbours } from "../../runtime/index.ts";
import { conversationOf } from "../../runtime-identity/index.ts";
import {
  createPageLogin,
  createRelogin,
  type LearningGuides,
  lookAtForm,
  WebCredentialStore,
} from "../../web-systems/index.ts";
import type { Application } from "../application.ts";
import { askAboutMail } from "../ask-about-mail.ts";
import type { ModelsArea } from "./models.ts";
import type { SecretsArea } from "./secrets.ts";
import type { ServiceArea } from "./service.ts";

export interface ConnectorsArea {
  /**
   * The one record of sent mails. Another area that needs it must take it from here, since a new
   * instance would start without this history.
   */
  readonly sentMails: SentMails;
  readonly connectors: Pick<
    EngineNeighbours,
    | "getConnectorBridgeEnvSync"
    | "hasMailAccount"
    | "approveSending"
    | "readAnswered"
    | "mailFactsOf"
    | "answeredBy"
    | "lookAtForm"
  >;
  /** The conversations, whose skills it changes, are wired later. */
  connectLearning(guides: LearningGuides): void;
}

/** Comes before the engine, and so stops after it. */
export function wireConnectors(app: Application & ModelsArea & SecretsArea & ServiceArea): ConnectorsArea {
  const { shell, lifeCycle } = app;
  const accounts = createMailAccountStore(app.secrets);
  const sentMails = new SentMails();
  const readMails = new ReadMails();
  // The model environment is looked up by conversation at each question, not fixed when the area
  // is wired.
  const ask = fewAtOnce((sessionId, question) => askModel(app.models.environmentOf(sessionId), question));
  const mail = createMail({
    ...{ accounts, sentMails, readMails },
    fetch: app.service.proxyAwareFetch,
    openExternal: (url) => shell.system.openExternal(url),
    askReader: (...question) => askYesOrNo({ ask }, ...question),
  });
  const webCredentials = new WebCredentialStore(app.secrets);
  const approvals = new SendApprovals();
  // Read inside the closure below at each call, so the bridge can be built before the guides
  // exist.
  let learning: LearningGuides | null = null;
  const bridge = createConnectorBridge({
    mail,
    approvals,
    conversationOf,
    relogin: createRelogin(webCredentials, app.service.proxyAwareFetch, createPageLogin(browserProgramEnv)),
    // Covers two cases with the same answer: no guides connected yet, and guides that return
    // nothing for this conversation.
    provideLearningGuide: async (sessionId) =>
      (await learning?.provideLearningGuide(sessionId)) ?? { ok: false, error: "NOT_READY" },
    // Without a window nobody could answer, so the result is false at once and none of the file
    // checks below run. With one, the attachments are examined before the dialog is opened,
    // because their findings are part of the question.
    askUser: async (account, message) =>
      !app.isWindowless() &&
      askAboutMail(shell.dialogs, account, message, {
        before: sentMails.before({ ...message, to: spellCorrespondents(message.to) }),
        answered: readMails.answeredBy(account, message),
        onlyNamed: firstNames(readMails.onlyNamed(account, message, sentMails.recipients())),
        namesakes: firstNames(readMails.namesakes(account, message, sentMails.recipients())),
        introducesStrangers: readMails.introducesStrangers(account, message, sentMails.acquainted()),
        toldPrivate: findAttachedPrivate(message.attachments),
        blackened: await findBlackened(message.attachments.map((file) => file.path)),
        outdated: (await findSources(message.attachments.map((file) => file.path))).outdated,
        unseen: await findUnseen(
          message.attachments.map((file) => file.path),
          wordsOfMail({ ...message, to: spellCorrespondents(message.to) }, account.account),
        ),
      }),
  });

  const playbooks = createConnectorStore();
  registerConnectorHandlers({ channels: shell.channels, mail, playbooks, webCredentials });
  lifeCycle.when("wired", "connector bridge", bridge.ensureConnectorBridgeStarted);
  // Not awaited, so opening the window does not wait for the mail server.
  lifeCycle.when("windowOpen", "copies of sent mails", () => void mail.fileLeftCopies());
  // Called after the bridge's, so that nothing new begins.
  lifeCycle.onStop("mails on their way", mail.settled);
  // Stop steps run in the reverse order of their registration. This one must therefore stay below
  // the wait for mails: swapped, the bridge could still accept a mail after the wait was over.
  lifeCycle.onStop("connector bridge", bridge.stopConnectorBridge);

  return {
    sentMails,
    // A later call replaces the guides, and the bridge uses the new ones from its next request on.
    connectLearning(guides) {
      learning = guides;
    },
    connectors: {
      getConnectorBridgeEnvSync: bridge.getConnectorBridgeEnvSync,
      hasMailAccount: () => accounts.listAccountsPublic().length > 0,
      approveSending: (...card) => approvals.add(...card),
      lookAtForm,
      // Gives null when the account is unknown or when the message does not answer an unread mail.
      // Otherwise it fetches the mail being answered, so that it can be read before the reply goes
      // out.
      readAnswered(message) {
        const account = accounts.getAccount(textOf(message.accountId));
        const addressing = addressingOf(message);
        if (!account || !readMails.answersUnread(account, addressing)) return null;
        const request = { id: account.id, query: addressing.repliesTo };
        // Whatever the action asks through this callback is declined without troubling the user.
        return mail.runMailAction("read", request, async () => false);
      },
      answeredBy(message) {
        const account = accounts.getAccount(textOf(message.accountId));
        return account && readMails.answeredBy(account, addressingOf(message));
      },
      // Undefined means that there are no facts to give, which differs from facts that found
      // nothing unusual.
      mailFactsOf(message, sessionId) {
        const account = accounts.getAccount(textOf(message.accountId));
        if (!account || !canBeSent(message, account)) return undefined;
        const addressing = addressingOf(message);
        const mailAnswered = readMails.answeredBy(account, addressing);
        // A reply to a mail that was never read here gets no facts, since they would be incomplete
        // without the mail it answers. A message that replies to nothing passes.
        if (addressing.repliesTo && !mailAnswered) return undefined;
        const mailsBefore = readMails.withReturned(sentMails.before(message, mailAnswered, sessionId));
        const onlyNamed = firstNames(readMails.onlyNamed(account, addressing, sentMails.recipients()));
        const namesakes = firstNames(readMails.namesakes(account, addressing, sentMails.recipients()));
        // Copies two fields only, so nothing else of the earlier entry travels along.
        const movedFrom = sentMails.movedFrom(message).map(({ title, start }) => ({ title, start }));
        // Spreading false adds no key, so a finding appears only when there is one: an empty
        // mailsBefore leaves the key out instead of giving an empty list. Stray entries and never
        // seen addresses are set in any case, and readers can rely on those two keys.
        return {
          mailFrom: account.account,
          ...(mailsBefore.length > 0 && { mailsBefore }),
          ...(mailAnswered && { mailAnswered }),
          ...(addressing.rejected.length > 0 && { noAddress: firstNames(addressing.rejected) }),
          ...(onlyNamed && { onlyNamed }),
          ...(namesakes && { namesakes }),
          ...(movedFrom.length > 0 && { movedFrom }),
          strayEntries: sentMails.strayEntries(message),
          neverSeen: readMails.neverSeen(account, addressing, sentMails.recipients()),
          ...(readMails.introducesStrangers(account, addressing, sentMails.acquainted()) && {
            introducesStrangers: true,
          }),
        };
      },
    },
  };
}
