/*
 * Turns the groups of words into a lookup by stem when the module loads, and answers from it which
 * other words share a group with a given one. Callers pass stems made by `stemOf`, since the keys
 * are stems: an unstemmed "terminate" finds nothing. The maps aren't changed after loading.
 */
import { stemOf } from "./words.ts";

/** Everyday words beside the ones that documents use for the same thing. */
const GROUPS = `
  cost price fee amount charge
  end terminate expire finish
  cancel terminate withdraw
  start begin commence effective
  last continue run
  renew extend prolong
  buy purchase acquire
  salary wage remuneration compensation earn
  income earn profit
  revenue sales turnover
  pay bear owe
  return refund back
  holiday vacation leave
  penalty fine
  allow permit
  forbid prohibit ban
  duration term period
  contract agreement lease
  tenant lessee
  landlord lessor
  employee worker staff
  company business firm
  boss supervisor manager
  chief ceo director
  job work position employment
  repair fix maintain
  deadline due
  late overdue delay
  problem defect fault
  incident outage disruption
  available availability uptime
  pet animal dog cat
  warranty guarantee
  quit resign
  car vehicle
  bike bicycle
  park parking
  money payment
  increase raise rise grow
  decrease reduce drop fall decline
  limit cap maximum exceed
  deductible excess
  steal theft burglary
  insure cover
  sick ill illness sickness incapacity
  doctor physician medical
  court jurisdiction
  dispute litigation
  liable responsible
  notify inform report
  answer respond reply acknowledge
  confidential secret
  store keep retain
  delete erase destroy
  rubbish waste trash garbage
  phone telephone
  flat apartment premises
  yearly annual
  main biggest largest principal`
  .trim()
  .split("\n")
  .map((line) => line.trim().split(" "));

const byStem = new Map<string, Set<string>>();
// A word in two groups gets the others of both: "terminate" has the stem "termin", whose set holds
// "end", "expire" and "finish", then also "cancel" and "withdraw".
for (const group of GROUPS) {
  for (const word of group) {
    const others = byStem.get(stemOf(word)) ?? new Set();
    for (const other of group) if (other !== word) others.add(other);
    byStem.set(stemOf(word), others);
  }
}

/**
 * Stemmed once here, so that `haveSynonym` needn't stem on each call.
 */
const stemsByStem = new Map(
  Array.from(byStem, ([stem, others]) => [stem, Array.from(others, stemOf)] as const),
);

/** Other words for the one with this stem. */
export function synonymsOf(stem: string): string[] {
  // A copy, so that callers can't change the shared set. A stem of no group gives an empty list.
  return [...(byStem.get(stem) ?? [])];
}

/** Whether one of these stems is that of another word for the one with this stem. */
export function haveSynonym(stems: ReadonlySet<string>, stem: string): boolean {
  // A stem of no group has no synonym.
  return stemsByStem.get(stem)?.some((other) => stems.has(other)) ?? false;
}
