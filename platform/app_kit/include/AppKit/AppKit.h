// Views, windows, screens and the cursor, as far as the code uses them. Nothing appears anywhere:
// platform/simulated_views.h reads what a view shows. Places are in points, from the bottom left.
#pragma once

#include <CoreGraphics/CoreGraphics.h>
#import <Foundation/Foundation.h>
#include <OpenGL/OpenGL.h>

// Views

typedef NSUInteger NSAutoresizingMaskOptions;
enum { NSViewWidthSizable = 2, NSViewHeightSizable = 16 };

@interface NSView : NSObject {
 @private
  NSRect _frame;
  NSPoint _boundsOrigin;
  NSAutoresizingMaskOptions _autoresizingMask;
  NSView* _superview;  // not retained
  NSMutableArray* _subviews;
}
// A new size is passed on to the subviews that are sizable.
@property NSRect frame;
// Its size is always the frame's.
@property NSRect bounds;
@property NSAutoresizingMaskOptions autoresizingMask;
@property(readonly) NSView* superview;
// The subviews are listed from back to front.
@property(readonly) NSArray* subviews;

// May be sent again, and then only sets the frame.
- (instancetype)initWithFrame:(NSRect)frame;
- (void)addSubview:(NSView*)view;
- (void)removeFromSuperview;
@end

// OpenGL

typedef uint32_t NSOpenGLPixelFormatAttribute;
enum {
  NSOpenGLPFAColorSize = 8,
  NSOpenGLPFAAlphaSize = 11,
  NSOpenGLPFADepthSize = 12,
  NSOpenGLPFAAccelerated = 73
};
typedef enum { NSOpenGLCPSwapInterval = 222 } NSOpenGLContextParameter;

// Whatever is asked for, pixels have 8 bits for each colour and for alpha.
@interface NSOpenGLPixelFormat : NSObject
- (instancetype)initWithAttributes:(const NSOpenGLPixelFormatAttribute*)attributes;
@end

@interface NSOpenGLContext : NSObject {
 @private
  CGLContextObj _context;
}
+ (void)clearCurrentContext;
- (CGLContextObj)CGLContextObj;
- (void)makeCurrentContext;
- (void)flushBuffer;
// There is no display to keep in step with.
- (void)setValues:(const GLint*)values forParameter:(NSOpenGLContextParameter)parameter;
@end

@interface NSOpenGLView : NSView {
 @private
  NSOpenGLContext* _openGLContext;
}
// The first time it gives the view its context.
- (instancetype)initWithFrame:(NSRect)frame pixelFormat:(NSOpenGLPixelFormat*)format;
- (NSOpenGLContext*)openGLContext;
// Both are sent when the frame was set.
- (void)update;
- (void)reshape;
@end

// Screens and windows

// A display of the simulated desktop, as it was when the object was made.
@interface NSScreen : NSObject {
 @private
  NSRect _frame;
  CGFloat _backingScaleFactor;
  CGDirectDisplayID _display;
}
@property(readonly) NSRect frame;
@property(readonly) CGFloat backingScaleFactor;

+ (NSArray*)screens;
+ (NSScreen*)mainScreen;
// Holds the display's id under "NSScreenNumber".
- (NSDictionary*)deviceDescription;
- (NSRect)convertRectToBacking:(NSRect)rect;
@end

@interface NSColor : NSObject
+ (NSColor*)blackColor;
@end

enum { NSBorderlessWindowMask = 0 };
typedef enum { NSBackingStoreBuffered = 2 } NSBackingStoreType;

@interface NSWindow : NSObject {
 @private
  NSView* _contentView;
  NSColor* _backgroundColor;
  NSInteger _level;
}
@property(readonly) NSView* contentView;
@property(retain) NSColor* backgroundColor;
@property NSInteger level;

- (instancetype)initWithContentRect:(NSRect)rect
                          styleMask:(NSUInteger)style
                            backing:(NSBackingStoreType)backing
                              defer:(BOOL)defer
                             screen:(NSScreen*)screen;
- (void)makeKeyAndOrderFront:(id)sender;
- (void)orderOut:(id)sender;
@end

// The cursor

@class NSGraphicsContext;

@interface NSImage : NSObject {
 @private
  NSSize _size;
  CGImageRef _image;
}
@property(readonly) NSSize size;

// The image is valid as long as this object, and may be null.
- (CGImageRef)CGImageForProposedRect:(NSRect*)rect
                             context:(NSGraphicsContext*)context
                               hints:(NSDictionary*)hints;
@end

@interface NSCursor : NSObject {
 @private
  NSImage* _image;
  NSPoint _hotSpot;
}
@property(readonly) NSImage* image;
@property(readonly) NSPoint hotSpot;

+ (NSCursor*)currentSystemCursor;
@end
