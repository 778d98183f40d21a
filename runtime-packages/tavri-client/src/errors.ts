import { describeError } from "@kyr/agent-protocol/errors.ts";

/** Raised for every failure of the cloud client. The class tells which side failed. */
export class VeltraneError extends Error {
  /** A text of its own, because a bundler may rename the class. */
  protected static readonly errorName: string = "VeltraneError";

  /** Names the failure for programs. */
  readonly code: string;
  /** What is known of the failure: the service's reply, the refused input. */
  readonly details: unknown;
  /** The HTTP status of the reply that caused it. */
  readonly statusCode: number | undefined;

  constructor(message: string, code = "VELTRANE_ERROR", details?: unknown, statusCode?: number) {
    super(message);
    this.name = new.target.errorName;
    this.code = code;
    this.details = details;
    this.statusCode = statusCode;
    Error.captureStackTrace(this, new.target);
  }

  /** Makes any thrown value one of these errors. One that is already keeps its own message. */
  static wrap(error: unknown, message?: string): VeltraneError {
    if (error instanceof VeltraneError) return error;
    if (error instanceof Error) {
      const text = message ? `${message}: ${error.message}` : error.message;
      return new VeltraneError(text, "WRAPPED_ERROR", {
        originalError: error.name,
        originalMessage: error.message,
        stack: error.stack,
      });
    }
    return new VeltraneError(message ?? "An unknown error occurred", "UNKNOWN_ERROR", {
      originalError: describeError(error),
    });
  }

  toJSON() {
    const { name, message, code, details, statusCode, stack } = this;
    return { name, message, code, details, statusCode, stack };
  }

  override toString(): string {
    const code = this.code === "VELTRANE_ERROR" ? "" : ` (${this.code})`;
    const status = this.statusCode ? ` [HTTP ${this.statusCode}]` : "";
    return `${this.name}: ${this.message}${code}${status}`;
  }
}

/** The client or the service has rejected the caller's input. */
export class ValidationError extends VeltraneError {
  protected static override readonly errorName = "ValidationError";

  constructor(message: string, details?: unknown, statusCode?: number) {
    super(message, "VALIDATION_ERROR", details, statusCode);
  }
}

/** The service failed, or sent a reply that can't be used. */
export class APIError extends VeltraneError {
  protected static override readonly errorName = "APIError";

  constructor(message: string, statusCode: number, details?: unknown) {
    super(message, "API_ERROR", details, statusCode);
  }
}

/** The credentials are missing, expired or not enough. */
export class AuthenticationError extends VeltraneError {
  protected static override readonly errorName = "AuthenticationError";

  constructor(message: string, details?: unknown, statusCode = 401) {
    super(message, "AUTHENTICATION_ERROR", details, statusCode);
  }
}

/** No reply came, or not in time, or not whole. */
export class NetworkError extends VeltraneError {
  protected static override readonly errorName = "NetworkError";

  constructor(message: string, details?: unknown, statusCode?: number) {
    super(message, "NETWORK_ERROR", details, statusCode);
  }
}
