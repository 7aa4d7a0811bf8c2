type ShellEvent<Fields extends object = object> = Fields & {
  preventDefault(): void;
  defaultPrevented: boolean;
};

/** An event as listeners of the desktop shell get it. */
export function shellEvent<Fields extends object>(fields: Fields): ShellEvent<Fields> {
  const event = {
    ...fields,
    defaultPrevented: false,
    preventDefault: () => {
      event.defaultPrevented = true;
    },
  };
  return event;
}
