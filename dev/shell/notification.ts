/*
 * Collects shown notifications in a static list, in order and once for each call of show, and
 * tells listeners by events; nothing appears on the screen.
 */
import { EventEmitter } from "node:events";

export class Notification extends EventEmitter {
  static readonly shown: Notification[] = [];
  readonly title: string;
  readonly body: string;

  static isSupported(): boolean {
    return true;
  }

  constructor({ title = "", body = "" }: Electron.NotificationConstructorOptions = {}) {
    super();
    this.title = title;
    this.body = body;
  }

  show(): void {
    Notification.shown.push(this);
    this.emit("show");
  }

  close(): void {
    this.emit("close");
  }
}
