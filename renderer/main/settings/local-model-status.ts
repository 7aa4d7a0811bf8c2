// No page shows the state of a local model yet, so there is nothing to bring up to date.

export async function refreshTranscriptionLocalModelStatus(_modelId: string): Promise<void> {}
export async function refreshMeetingLocalModelStatus(_modelId: string): Promise<void> {}
