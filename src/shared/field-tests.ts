import { isRecord } from "./value-kinds.ts";

/** What a field of a message may hold. */
export type FieldTest = (value: unknown) => boolean;

export const isText: FieldTest = (value) => typeof value === "string";
export const isFlag: FieldTest = (value) => typeof value === "boolean";
export const orNull =
  (test: FieldTest): FieldTest =>
  (value) =>
    value === null || test(value);

/** Every field must be there. */
export const isWhole =
  (tests: Record<string, FieldTest>): FieldTest =>
  (value) =>
    isRecord(value) && Object.entries(tests).every(([name, test]) => test(value[name]));

/** Fields that are missing pass, and so do others. */
export const hasFields = (tests: Record<string, FieldTest>): FieldTest =>
  isWhole(
    Object.fromEntries(
      Object.entries(tests).map(([name, test]) => [
        name,
        (value: unknown) => value === undefined || test(value),
      ]),
    ),
  );
