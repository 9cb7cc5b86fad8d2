/*
 * Lets a conversation try, adjust or take over a drafted character, and activate one from the
 * library. getReceiptActions issues one token for each action on a receipt, and the channel for
 * that action spends it through spendToken before it does its work. getPreview also issues a
 * token, for activating what is being previewed. Changes to a preview or a binding carry the
 * version the page expects, so it has to read the state first.
 */
import { assistantMembers } from "../../shared/channels/index.ts";
import { type LooseRecord, textOf } from "../../shared/values/index.ts";
import {
  type CharacterDrafts,
  isAuthoringKind,
  type ReceiptActionName,
} from "../character-worlds/drafts/index.ts";
import {
  assertSelectionAllowed,
  type CharacterConversationContext,
  hasNeverHadCharacter,
  idOf,
  refuse,
  resolveSessionAuthority,
  serveGuarded,
  wholeNumberOf,
} from "./character-guards.ts";

const members = assistantMembers.characterWorlds;

/**
 * Also the base of a real preview's answer: servePreviews overrides the other fields, but persona
 * and worldBookCount keep these values.
 */
const NO_PREVIEW = {
  previewVersion: 0,
  bindingVersion: 0,
  character: false,
  characterId: "",
  characterName: "",
  persona: false,
  worldBookCount: 0,
  activation: null,
};

export interface CharacterExperienceContext extends CharacterConversationContext {
  /**
   * Has to be the same object for all channels here, since a token issued by one is consumed by
   * another.
   */
  readonly characterDrafts: CharacterDrafts;
}

/** What the user does with a character that the agent drafted, and with one of the library: try, adjust, use. */
export function registerCharacterExperienceChannels(context: CharacterExperienceContext): void {
  serveReceipts(context);
  servePreviews(context);
  serveGuarded(context, members.activateLibraryItem).with(async (payload) => {
    const { area, at } = await resolveSessionAuthority(context, payload);
    // Required for a removal too, although it is not used there. A blank id is empty after the
    // trim and is refused by idOf.
    const revisionId = idOf(textOf(payload.revisionId).trim());
    // An unknown kind is a malformed request; a known one other than "character" is merely
    // switched off, hence the two codes.
    if (!isAuthoringKind(payload.kind)) refuse("INVALID_INPUT");
    if (payload.kind !== "character") refuse("FEATURE_DISABLED");
    const version = wholeNumberOf(payload.expectedBindingVersion);
    assertSelectionAllowed(area);
    // Null stands for taking the character away. Any action but "remove", and a missing one too,
    // pins the revision.
    const pinned = payload.action === "remove" ? null : revisionId;
    return { ok: true, binding: area.previews.activateFromLibrary(at, version, pinned) };
  });
}

function serveReceipts(context: CharacterExperienceContext): void {
  const { characterDrafts } = context;
  serveGuarded(context, members.getReceiptActions).with(async (payload) => {
    const { at } = await resolveSessionAuthority(context, payload);
    const receipt =
      characterDrafts.receipts.get(at, textOf(payload.receiptId)) ?? refuse("CHARACTER_RECEIPT_NOT_FOUND");
    // The conversation with its owner, the receipt and the action are given here and again to
    // consume, so a token is tied to all of them.
    const token = (action: ReceiptActionName) => characterDrafts.actions.issue(at, receipt.id, action);
    return {
      ok: true,
      actions: {
        preview: token("preview"),
        activate: token("activate"),
        adjust: token("adjust"),
        view: token("view"),
      },
    };
  });
  serveGuarded(context, members.getReceiptView).with(async (payload) => {
    // Viewing spends its token like the other actions, so opening the receipt again takes a new
    // one.
    const { kind, entityId, revisionId } = (await spendToken(context, payload, "view")).receipt;
    return { ok: true, kind, entityId, revisionId };
  });
  serveGuarded(context, members.adjustTarget).with(async (payload) => {
    const { at, receipt } = await spendToken(context, payload, "adjust");
    // The handle is itself a token, for the action "authoring", which getReceiptActions does not
    // hand out.
    return { ok: true, authoringContextHandle: characterDrafts.actions.issue(at, receipt.id, "authoring") };
  });
}

function servePreviews(context: CharacterExperienceContext): void {
  const { characterDrafts } = context;
  serveGuarded(context, members.getPreview).with(async (payload) => {
    if (hasNeverHadCharacter(context, payload)) return { ok: true, preview: NO_PREVIEW };
    const { area, at } = await resolveSessionAuthority(context, payload);
    const { previewVersion, character } = area.previews.get(at);
    const { bindingVersion } = area.repository.bindings.getBinding(at);
    // Found by the revision being previewed. Without a receipt no token is issued, and the preview
    // is shown without a way to activate it.
    const receipt = character && characterDrafts.receipts.getLatestByRevision(at, character.revisionId);
    const activation = receipt && {
      receiptId: receipt.id,
      actionToken: characterDrafts.actions.issue(at, receipt.id, "activate"),
    };
    // The versions are the stored ones even when no character is previewed, because the next
    // change must send them back. The name is empty both without a character and when the library
    // no longer finds it.
    const preview = {
      ...NO_PREVIEW,
      previewVersion,
      bindingVersion,
      character: character !== null,
      characterId: character?.entityId ?? "",
      characterName:
        (character && area.repository.characters.get(at.ownerScope, character.entityId)?.displayName) ?? "",
      activation,
    };
    return { ok: true, preview };
  });
  serveGuarded(context, members.startPreview).with(async (payload) => {
    const { area, at, receipt } = await spendToken(context, payload, "preview");
    // Checked only after the token is spent: a payload without a version is refused with
    // INVALID_INPUT and needs a new token for the next try.
    const version = wholeNumberOf(payload.expectedPreviewVersion);
    const { previewVersion } = area.previews.replaceCharacter(at, version, characterRevisionOf(receipt));
    return { ok: true, previewVersion };
  });
  serveGuarded(context, members.exitPreview).with(async (payload) => {
    // Leaving a preview needs no token, only the conversation and the expected version.
    const { area, at } = await resolveSessionAuthority(context, payload);
    const { previewVersion } = area.previews.clear(at, wholeNumberOf(payload.expectedPreviewVersion));
    return { ok: true, previewVersion };
  });
  serveGuarded(context, members.activatePreview).with(async (payload) => {
    const { area, at, receipt } = await spendToken(context, payload, "activate");
    // Takes two versions, one for the preview and one for the binding. Both are checked, with the
    // receipt's kind, before activate is called.
    const versions = area.previews.activate(at, {
      revisionId: characterRevisionOf(receipt),
      expectedPreviewVersion: wholeNumberOf(payload.expectedPreviewVersion),
      expectedBindingVersion: wholeNumberOf(payload.expectedBindingVersion),
    });
    return { ok: true, ...versions };
  });
}

/** An unknown receipt and a wrong token are refused alike. The token is spent whatever comes of the action. */
async function spendToken(
  context: CharacterExperienceContext,
  payload: LooseRecord,
  action: ReceiptActionName,
) {
  const { area, at } = await resolveSessionAuthority(context, payload);
  const { receipts, actions } = context.characterDrafts;
  const receipt = receipts.get(at, textOf(payload.receiptId));
  // Without a receipt consume is not reached, since there is no receipt id to hold the token
  // against.
  if (!receipt || !actions.consume(textOf(payload.actionToken), at, receipt.id, action))
    refuse("CHARACTER_ACTION_FORBIDDEN");
  return { area, at, receipt };
}

/**
 * Trying and activating go through here, so a receipt for a persona or a world book is refused.
 * Viewing and adjusting do not, and take a receipt of any kind.
 */
const characterRevisionOf = (receipt: { kind: string; revisionId: string }): string =>
  receipt.kind === "character" ? receipt.revisionId : refuse("FEATURE_DISABLED");
