#import <AppKit/AppKit.h>

@implementation NSOpenGLPixelFormat

- (instancetype)initWithAttributes:(const NSOpenGLPixelFormatAttribute*)attributes {
  return [super init];
}

@end

@implementation NSOpenGLContext

+ (void)clearCurrentContext {
  CGLSetCurrentContext(nullptr);
}

- (instancetype)init {
  self = [super init];
  if (CGLCreateContext(nullptr, nullptr, &_context) == kCGLNoError) return self;
  [self release];
  return nil;
}

- (void)dealloc {
  CGLDestroyContext(_context);
  [super dealloc];
}

- (CGLContextObj)CGLContextObj {
  return _context;
}

- (void)makeCurrentContext {
  CGLSetCurrentContext(_context);
}

- (void)flushBuffer {
  CGLFlushDrawable(_context);
}

- (void)setValues:(const GLint*)values forParameter:(NSOpenGLContextParameter)parameter {
}

@end
