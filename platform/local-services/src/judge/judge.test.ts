import { describe, expect, test } from "vitest";
import { judge } from "./judge.ts";

const SUPPORTED = { instructions: "The passage supports the claim." };
const relevant = (n: number) => ({
  instructions: `Passage [${n}] contains information the claim relies on.`,
});

const RENT = "The rent is due on the first day of each month.";
const NOTICE = "Either party may terminate this lease by giving ninety (90) days' written notice.";

const grade = (claim: string, passage: string) =>
  judge({ claim, passage, source: "lease.pdf" }, { supported: SUPPORTED }).supported!.noul;

describe("a passage supports", () => {
  test.each([
    [RENT, `3. Rent. ${RENT} It is paid by transfer.`],
    ["Rent is due on the 1st of every month.", RENT],
    ["Either party may end the lease with 90 days' notice.", NOTICE],
    ["The deposit is €1,800.", "Upon signing, the tenant pays a deposit of EUR 1.800,00."],
    ["The lease starts on 1 March 2027.", "This lease begins on 2027-03-01."],
    [
      "The supplier reports a breach within a day.",
      "The supplier shall report any breach without undue delay, and within one day at the latest.",
    ],
    ["Pets are not allowed.", "No pets are allowed without the landlord's written consent."],
    [
      "The tenant pays the rent at the beginning of each month.",
      "The tenant shall pay the rent at the beginning of each month, and may not set off any claims.",
    ],
    [
      "Die Kündigungsfrist beträgt drei Monate.",
      "Die Kündigungsfrist beträgt 3 Monate zum Monatsende.",
    ],
  ])("%s", (claim, passage) => {
    expect(grade(claim, passage)).toBeGreaterThanOrEqual(0.7);
  });
});

describe("a passage does not support", () => {
  test.each([
    ["another day", "The rent is due on the fifth day of each month.", RENT],
    ["another period", "Either party may end the lease with 30 days' notice.", NOTICE],
    ["the opposite", "The tenant may sublet the flat.", "The tenant may not sublet the flat."],
    ["its negation", "The tenant may not sublet the flat.", "The tenant may sublet the flat."],
    ["another party", "The landlord pays for small repairs.", "The tenant pays for small repairs."],
    ["another direction", "Revenue fell: it decreased by 12%.", "Revenue increased by 12%."],
    ["another direction in other words", "Sick leave rose to 4.1%.", "Sick leave fell to 4.1%."],
    [
      "another figure of the same name",
      "Net profit was 38 million.",
      "Operating profit was 38 million.",
    ],
    ["another subject", "The deposit is 1,800 euros.", RENT],
    [
      "a deleted text",
      "The rent includes heating.",
      "The rent {--includes heating--} is due monthly.",
    ],
  ])("%s", (_, claim, passage) => {
    expect(grade(claim, passage)).toBeLessThan(0.1);
  });
});

test("passages that are judged together support a claim together, each for its own part", () => {
  const passage = `[1] lease.pdf, page 3:\nThe monthly rent is 900 euros.\n\n[2] lease.pdf, page 4:\nThe deposit is 1,800 euros.\n\n[3] notes.pdf, page 1:\nThe caretaker answers within a day.`;
  const answers = judge(
    { claim: "The rent is 900 euros and the deposit 1,800 euros.", passage },
    {
      supported: SUPPORTED,
      relevant0: relevant(1),
      relevant1: relevant(2),
      relevant2: relevant(3),
    },
  );
  expect(answers.supported!.noul).toBeGreaterThanOrEqual(0.7);
  expect(answers.relevant0!.noul).toBeGreaterThanOrEqual(0.5);
  expect(answers.relevant1!.noul).toBeGreaterThanOrEqual(0.5);
  expect(answers.relevant2!.noul).toBeLessThan(0.3);
});
