import { stemOf } from "./words.ts";

/** Everyday words beside the ones that documents use for the same thing. */
const GROUPS = `
  cost price fee amount charge
  end terminate expire finish
  cancel terminate withdraw
  start begin commence effective
  buy purchase acquire
  salary wage remuneration compensation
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
  repair fix maintain
  deadline due date
  problem defect fault
  pet animal dog cat
  warranty guarantee
  quit resign
  car vehicle
  park parking
  money payment`
  .trim()
  .split("\n")
  .map((line) => line.trim().split(" "));

const byStem = new Map<string, Set<string>>();
for (const group of GROUPS) {
  for (const word of group) {
    const others = byStem.get(stemOf(word)) ?? new Set();
    for (const other of group) if (other !== word) others.add(other);
    byStem.set(stemOf(word), others);
  }
}

/** Other words for the one with this stem. */
export function synonymsOf(stem: string): string[] {
  return [...(byStem.get(stem) ?? [])];
}
