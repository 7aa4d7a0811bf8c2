import { USER_CONTEXT_FIELD_MAX } from "../../../src/shared/settings/config-normalize.ts";

export const TOO_LONG_MESSAGE = `Shorten this text to ${USER_CONTEXT_FIELD_MAX} characters, then save.`;

export const isTooLong = (text: string): boolean => text.trim().length > USER_CONTEXT_FIELD_MAX;
