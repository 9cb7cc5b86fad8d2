/*
 * Settles which of the candidates that share inclusion groups may stay. Entries without groups win
 * at once, and those in a group claimed earlier are blocked. The rest are linked into connected
 * components, thinned by score and then played off in rounds through a DrawField, which keeps the
 * live members, the flagged ones and the weights in step. Ids fix the order of every pick, so the
 * order of the candidates does not sway a draw.
 */
import { compareCodeUnits } from "../../../shared/values/index.ts";
import { uniformInt } from "../random/index.ts";
import { budgetError } from "./budget.ts";
import type { ActivationCandidate, GroupRound, InclusionGroupDecision } from "./records.ts";
import type { ActivationRun } from "./run.ts";
import { WeightTree } from "./weight-tree.ts";

/** A candidate, linked to the members of each of its groups. */
interface Member {
  readonly id: string;
  readonly candidate: ActivationCandidate;
  /**
   * These are the very arrays that the other members hold, so a group is told apart by identity
   * and its name is no longer needed.
   */
  readonly groups: readonly Group[];
}
type Group = Member[];

interface GroupResolution {
  /** Those without groups, then those of each component in the order in which they won. */
  readonly winners: ActivationCandidate[];
  readonly decisions: InclusionGroupDecision[];
  /** They share a group with an entry that an earlier frontier admitted. */
  readonly blocked: ActivationCandidate[];
}

const byId = (left: Member, right: Member) => compareCodeUnits(left.id, right.id);
const sortedIds = (members: readonly Member[]) => members.toSorted(byId).map(({ id }) => id);

/** Of the entries that share an inclusion group at most one is inserted. */
export function resolveInclusionGroups(
  run: ActivationRun,
  candidates: readonly ActivationCandidate[],
): GroupResolution {
  const resolution: GroupResolution = { winners: [], decisions: [], blocked: [] };
  const grouped: ActivationCandidate[] = [];
  for (const candidate of candidates) {
    const names = candidate.entry.activation.inclusionGroups;
    run.budget.chargeSideWork(names.length);
    // Such a candidate has no rival, so it wins without a decision record.
    if (names.length === 0) resolution.winners.push(candidate);
    else if (names.some((name) => run.claimedGroups.has(name))) resolution.blocked.push(candidate);
    else grouped.push(candidate);
  }
  for (const component of componentsOf(linkMembers(run, grouped))) {
    // A copy that the scoring may shrink. The component itself stays whole, because the decision
    // also lists those who lost by score.
    const live = new Set(component);
    eliminateByScore(run, live);
    const { winners, rounds } = playRounds(run, component, live);
    const won = new Set(winners);
    for (const { candidate } of winners) resolution.winners.push(candidate);
    // The mode stays "single" when no round was played, either because the component has one
    // member or because scoring left one. The eliminated list covers losers by score and by round,
    // while each round lists only its own.
    resolution.decisions.push({
      component: sortedIds(component),
      winnerId: winners[0]?.id ?? "",
      winners: sortedIds(winners),
      eliminated: sortedIds(component.filter((member) => !won.has(member))),
      mode: rounds[0]?.mode ?? "single",
      rounds,
    });
  }
  return resolution;
}

function linkMembers(run: ActivationRun, candidates: readonly ActivationCandidate[]): Member[] {
  // The arrays fill up while the candidates are mapped, so a member's groups are complete only
  // once the whole list has been linked.
  const groupsByName = new Map<string, Group>();
  return candidates.map((candidate) => {
    const groups: Group[] = [];
    const member = { id: candidate.entry.id, candidate, groups };
    // A name given twice must not enter the member twice in one group.
    for (const name of new Set(candidate.entry.activation.inclusionGroups)) {
      const group = groupsByName.get(name) ?? [];
      groupsByName.set(name, group);
      group.push(member);
      groups.push(group);
    }
    run.budget.charge(groups.length);
    return member;
  });
}

/** The members that shared groups connect. Components, and the members of each, keep the given order. */
function componentsOf(members: readonly Member[]): Member[][] {
  const components: Member[][] = [];
  const componentOf = new Map<Member, Member[]>();
  for (const member of members) {
    if (!componentOf.has(member)) {
      const component: Member[] = [];
      components.push(component);
      const reached = new Set(member.groups);
      // A Set also visits what is added while it is being walked, so this loop spreads through
      // neighbours until no new group turns up. Each group is expanded once.
      for (const group of reached) {
        for (const neighbour of group.filter((other) => !componentOf.has(other))) {
          componentOf.set(neighbour, component);
          for (const next of neighbour.groups) reached.add(next);
        }
      }
    }
    // Members are added here, in the outer walk, and not when they are discovered; that is what
    // keeps the given order.
    componentOf.get(member)?.push(member);
  }
  return components;
}

/** In a group whose live members all ask for scoring, only those with the most matched keys stay. */
function eliminateByScore(run: ActivationRun, live: Set<Member>): void {
  const scored = new Set<Group>();
  for (const { groups } of live) {
    for (const group of groups.filter((other) => !scored.has(other))) {
      scored.add(group);
      // Earlier groups may already have removed members, so only the remaining ones compete. A
      // later group always keeps its own best, so scoring can never empty the component.
      const rivals = group.filter((member) => live.has(member));
      run.budget.charge(rivals.length);
      // One live member that does not ask for scoring switches it off for the group.
      if (!rivals.every(({ candidate }) => candidate.entry.activation.useGroupScoring)) continue;
      const best = rivals.reduce((most, { candidate }) => Math.max(most, candidate.matchedKeyCount), 0);
      // Ties stay: counts of 1, 2 and 2 remove the first and leave the other two for the rounds.
      for (const rival of rivals) if (rival.candidate.matchedKeyCount < best) live.delete(rival);
    }
  }
}

/** Each round's winner removes all that share a group with it, until no two are left. */
function playRounds(run: ActivationRun, component: readonly Member[], survivors: Iterable<Member>) {
  // Taken from the whole component, before scoring, so the label of a draw does not depend on who
  // was eliminated. The round number keeps the labels of successive draws apart.
  const anchorId = sortedIds(component)[0];
  const field = new DrawField(survivors);
  const { live } = field;
  const winners: Member[] = [];
  const rounds: GroupRound[] = [];
  for (let first = field.first(); first && live.size > 1; first = field.first()) {
    countRound(run);
    const flagged = field.firstFlagged();
    // A flagged member wins without a draw. The lowest id steps in when there is no weight to draw
    // by or the draw gives no result.
    const winner = flagged ?? drawWinner(run, field, `g:${anchorId}:${rounds.length}`) ?? first;
    // The winner belongs to its own groups, so it leaves the field too. Every round therefore
    // shrinks the field and the loop must end.
    const conflicts = new Set(winner.groups.flat());
    run.budget.charge(conflicts.size);
    const leaving = [...conflicts].filter((member) => live.has(member));
    for (const member of leaving) field.remove(member);
    winners.push(winner);
    rounds.push({
      winnerId: winner.id,
      eliminated: sortedIds(leaving.filter((member) => member !== winner)),
      mode: flagged ? "prioritized" : "weighted",
    });
  }
  // At most one member is still live here. It has lost to nobody, so it wins without a round: if
  // "a" beats "b" and "c" shared a group only with "b", both "a" and "c" win.
  return { winners: [...winners, ...live], rounds };
}

function countRound({ counters, limits, budget }: ActivationRun): void {
  counters.groupRounds += 1;
  // The count runs over the whole activation, not one component: with a limit of 1, a second
  // component that needs a round throws with an actual count of 2.
  if (counters.groupRounds > limits.maxGroupRounds) {
    throw budgetError("group", {
      limit: "maxGroupRounds",
      maximum: limits.maxGroupRounds,
      actual: counters.groupRounds,
    });
  }
  budget.charge();
}

function drawWinner(run: ActivationRun, field: DrawField, phase: string): Member | undefined {
  if (field.totalWeight === 0) return undefined;
  run.counters.probabilityDraws += 1;
  const ticket = uniformInt(run.prngFor(phase), field.totalWeight);
  return ticket === null ? undefined : field.holderOf(ticket);
}

/** The live members of a component, in the orders in which a round picks its winner. */
class DrawField {
  /** In the order of their ids. */
  readonly live: Set<Member>;
  readonly #drawOrder: readonly Member[];
  /**
   * A member keeps its place for good. Removal takes its weight out of the tree without moving the
   * others, so a selected place still leads to the right member.
   */
  readonly #places: ReadonlyMap<Member, number>;
  readonly #liveFlagged: Set<Member>;
  readonly #weights: WeightTree;

  constructor(members: Iterable<Member>) {
    const entryOf = ({ candidate }: Member) => candidate.entry;
    this.#drawOrder = [...members].sort(byId);
    this.#places = new Map(this.#drawOrder.map((member, place) => [member, place]));
    this.live = new Set(this.#drawOrder);
    // The sort is stable, so flagged members of equal order stay in the order of their ids.
    this.#liveFlagged = new Set(
      this.#drawOrder
        .filter((member) => entryOf(member).activation.prioritizeInclusion)
        .sort((left, right) => entryOf(right).insertion.order - entryOf(left).insertion.order),
    );
    this.#weights = new WeightTree(
      drawable(this.#drawOrder.map((member) => entryOf(member).activation.groupWeight)),
    );
  }

  get totalWeight(): number {
    return this.#weights.total;
  }

  first(): Member | undefined {
    // Sets keep insertion order, so this is the lowest id still live.
    return this.live.values().next().value;
  }

  firstFlagged(): Member | undefined {
    return this.#liveFlagged.values().next().value;
  }

  holderOf(ticket: number): Member | undefined {
    return this.#drawOrder[this.#weights.select(ticket)];
  }

  /**
   * All three structures must change together; a weight left behind could let a removed member win
   * a later draw.
   */
  remove(member: Member): void {
    this.live.delete(member);
    this.#liveFlagged.delete(member);
    const place = this.#places.get(member);
    if (place !== undefined) this.#weights.remove(place);
  }
}

/** A draw has 32 bits, so a larger sum is scaled down. */
function drawable(weights: number[]): number[] {
  const sum = weights.reduce((total, weight) => total + weight, 0);
  // 5000 weights of 1,000,000 sum to 5,000,000,000, so each becomes 429,496 and the new sum,
  // 2,147,480,000, fits. Rounding down can turn a very small weight into 0.
  return sum > 2 ** 32 ? weights.map((weight) => Math.floor(weight * (2 ** 31 / sum))) : weights;
}
