export function startVirtualDisplay(size?: string, name?: string): Promise<{ display: string; stop(): void }>
export function startSessionBus(): Promise<{ address: string; stop(): void }>
